/*
 * Checks the template renderer against one shared set of data, and the header parser against
 * complete and unusable headers.
 */
import { expect, test } from 'vitest';
import { parseTemplateHeader, renderMustache } from './index.ts';

const data = {
  name: '<b>"Ann" & \'Bo\'</b>',
  team: 'Core',
  items: ['a', null, 2.5],
  none: [],
  zero: 0,
  a: true,
  user: { name: null, address: { city: 'Kyoto' } },
};

// In the sixth row, the inner section has the same name as the outer one, so the renderer must
// count openings to find the right end. In the seventh, a section that is never closed loses only
// its tag and its text stays. The last row checks that inherited members such as constructor are
// not readable.
test.each([
  ['{{ name }}', '&lt;b&gt;&quot;Ann&quot; &amp; &#39;Bo&#39;&lt;/b&gt;'],
  ['{{{name}}}', data.name],
  ['{{#items}}{{.}},{{/items}} {{items}} {{items.0}} {{items.length}}', 'a,,2.5, a,,2.5 a 3'],
  ['{{#none}}x{{/none}}{{^none}}none{{/none}}{{#zero}}x{{/zero}}{{zero}}{{^a}}x{{/a}}', 'none0'],
  ['{{#user}}{{name}}{{address.city}} of {{team}}{{/user}}', 'Kyoto of Core'],
  ['{{#a}}x{{#a}}y{{/a}}z{{/a}}.{{#zero}}x{{#zero}}y{{/zero}}z{{/zero}}', 'xyz.'],
  ['{{#open}}text{{/other}}{{! note }}{{> partial}}{{&name}}{{=<% %>=}}', 'text'],
  ['{{{a}} {{oops', '{{{a}} {{oops'],
  ['{{constructor}}{{user.toString}}{{items.map}}{{team.length}}{{#__proto__}}x{{/__proto__}}', ''],
])('%s', (template, text) => expect(renderMustache(template, data)).toBe(text));

test('a header needs an id, and the tag after an empty one is not read as its value', () => {
  expect(parseTemplateHeader('\n<!--\n @template issue \n @name\n @required a, b,,c ,\n-->@optional d')).toEqual({
    id: 'issue',
    name: 'issue',
    description: '',
    required: ['a', 'b', 'c'],
    optional: [],
  });
  // The name tag follows directly, so the ID is empty.
  expect(parseTemplateHeader('<!-- @template\n@name Issue -->')).toBeNull();
  expect(parseTemplateHeader('<p><!-- @template issue -->')).toBeNull();
});
