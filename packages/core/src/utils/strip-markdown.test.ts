/*
 * Checks that Markdown marks vanish, while the same characters stay in names, code and
 * calculations.
 */
import { expect, test } from 'vitest';
import { stripMarkdown } from './strip-markdown.ts';

// In `2 * 3 * 4`, a space follows each "*", so neither opens emphasis.
test.each([
  [
    'marks',
    '# Done\n\n**Two** [files](a.md) are _new_:\n```ts\na()\n```\n![chart](b.png)',
    'Done Two files are new: a()',
  ],
  ['names', 'user_name and user_id, __not__ a_b_c', 'user_name and user_id, not a_b_c'],
  ['code', '**`__init__.py`** and `_id` or `a[0](b)`', '__init__.py and _id or a[0](b)'],
  ['escaped marks', String.raw`\_id and user\_name`, '_id and user_name'],
  ['calculations', '2 * 3 * 4', '2 * 3 * 4'],
])('a text with %s as one plain line', (_, markdown, plain) => expect(stripMarkdown(markdown)).toBe(plain));
