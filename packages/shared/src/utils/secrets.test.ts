import { expect, test } from 'vitest';
import { beginningWithoutSecrets, withoutSecrets } from './secrets.ts';

const KEY = `gho_${'a'.repeat(36)}`;
const TOKEN = `eyJ${'h'.repeat(2000)}.eyJ${'p'.repeat(2000)}.s-g`;

test.each([
  ['sk-ant-*b.c!', '[REDACTED]!'],
  [`(${KEY})`, '([REDACTED])'],
  ['x-eyJa-b.eyJc.d_e, eyJ-a sk-b eyJ-sk-c', 'x-[REDACTED], eyJ-a [REDACTED] eyJ-[REDACTED]'],
  ['Bearer abc/def+ghi~jkl=mno', 'Bearer [REDACTED]'],
  ['https://ann:pass@host/a@b', 'https://[REDACTED]@host/a@b'],
])('%s', (text, clean) => expect(withoutSecrets(text)).toBe(clean));

test.each(['eyJ-', 'eyJ.', '://', 'sk-', 'Bearer ', 'gho_', 'a@'])(
  'a long text of "%s" is searched quickly',
  (piece) => {
    const start = performance.now();
    withoutSecrets(piece.repeat(50_000));
    expect(performance.now() - start).toBeLessThan(2000);
  },
);

test.each([KEY, TOKEN, `https://ann:${'p'.repeat(100)}@host`])('a cut leaves no part of a secret: %.9s', (secret) => {
  // The text contains two secrets, and the first cut splits the second one. Redacting the first one shortens the text,
  // so that the rest of the second one moves into the visible part.
  for (let before = 0; before < 100; before += 9) {
    const text = `${TOKEN}${secret.padStart(before + secret.length)}${' '.repeat(5900)}${secret} ${'.'.repeat(50_000)}`;
    const beginning = beginningWithoutSecrets(text, 100);
    expect(withoutSecrets(text).slice(0, beginning.length)).toBe(beginning);
  }
});
