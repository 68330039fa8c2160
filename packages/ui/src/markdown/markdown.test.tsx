import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { MotionGlobalConfig } from 'motion/react';
import { renderToStaticMarkup } from 'react-dom/server';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { PlatformProvider } from '../context/platform.tsx';
import { CollapsibleMarkdownProvider } from './collapsible-sections.tsx';
import { filePathOf } from './links.ts';
import { Markdown } from './markdown.tsx';
import { renderMarkdown } from './render.ts';

vi.mock('./render.ts', { spy: true });

MotionGlobalConfig.skipAnimations = true;
afterEach(cleanup);

const draw = (text: string) => render(<Markdown>{text}</Markdown>).container;

/** Without this, the parser would give up before the end of a long text if the machine is busy. */
function stopClock(): void {
  const clock = vi.spyOn(performance, 'now').mockReturnValue(0);
  onTestFinished(() => clock.mockRestore());
}

test.each<[string, string[]]>([
  [
    'See https://a.test/b, www.example.com or ann@example.com.',
    ['https://a.test/b', 'http://www.example.com', 'mailto:ann@example.com'],
  ],
  ['In /src/__init__.py, (./a.ts) and ~/b.md ~/c.md.', ['/src/__init__.py', './a.ts', '~/b.md', '~/c.md']],
  [
    '設定は/etc/a.jsonを、詳細はhttps://example.com/aを参照。**https://example.com/b**。',
    ['/etc/a.json', 'https://example.com/a', 'https://example.com/b'],
  ],
  ['/home/ann/仕事/memo.md と ~/議事録/第2回.mdを参照', ['/home/ann/仕事/memo.md', '~/議事録/第2回.md']],
  ['「/仕事/売上.csv」、（./報告.pdf）。/a/b.tsと/c/d.tsが', ['/仕事/売上.csv', './報告.pdf', '/a/b.ts', '/c/d.ts']],
  ['/домой/résumé.txt, ~/サーバー/企画・設計.md.', ['/домой/résumé.txt', '~/サーバー/企画・設計.md']],
  // These contain no link, because a link to a part of them would lead to another file.
  ['/資料（旧）/memo.md 仕事/memo.md ~/2026 まとめ/memo.md src/**/a.ts /etc/app.conf.bak /a.md~ ~/shopのREADME.md', []],
  ['https://example.com/_a_/b.md', ['https://example.com/_a_/b.md']],
  ['main.py, README.md, run.sh, src/a.ts and /a/b.exe', []],
  ['`https://a.test`\n\n~~~\ncurl https://a.test/b\n~~~\n\n    /a/b.ts', []],
  ['[https://label.test][1]\n\n[1]: https://target.test', ['https://target.test']],
])('the links of %j', (text, targets) => {
  expect(Array.from(draw(text).querySelectorAll('a'), (link) => link.getAttribute('href'))).toEqual(targets);
});

test('a run of backticks that is never closed starts no code', () => {
  expect(Array.from(draw('Write ``` around `x`').querySelectorAll('code'), (code) => code.textContent)).toEqual(['x']);
});

test('a click goes to the callback for files or for addresses, never to the browser', () => {
  const [onFileClick, onUrlClick] = [vi.fn(), vi.fn()];
  render(
    <Markdown {...{ onFileClick, onUrlClick }}>
      {'[a](/home/u/報告.md) [b](//host.test/a.md) [c](javascript:alert(1))'}
    </Markdown>,
  );
  for (const name of 'abc') expect(fireEvent.click(screen.getByText(name))).toBe(false);
  expect([onFileClick.mock.calls, onUrlClick.mock.calls]).toEqual([[['/home/u/報告.md']], [['//host.test/a.md']]]);
});

test.each([
  ['/home/u/%E5%A0%B1%E5%91%8A.md', '/home/u/報告.md'],
  ['https://a.test/%E8%8C%B6?q=1', 'https://a.test/茶?q=1'],
  ['https://bank.test%2F@other.test/a', 'https://other.test/a'],
  ['https://other.test/%E2%80%AEtset.knab', 'https://other.test/%E2%80%AEtset.knab'],
])('the tooltip of the link to %j says %j', (target, tip) => {
  expect(draw(`[https://bank.test](${target})`).querySelector('a')?.title).toBe(tip);
});

test.each([
  'Array<string> and Promise<B>',
  'Add a <script> tag to the page',
  '<style>p { color: red }</style>',
  '<my_tag a="1">x</my_tag> <picture><source srcset="x"></picture>',
  'From 10~20 to 30~40',
])('%j is shown as written', (text) => expect(draw(text).textContent).toBe(text));

test('harmless HTML and Japanese emphasis work; nothing else gets through', () => {
  const container = draw(
    '**注意：**これは\n\n<details onclick="x()" style="color:red" id="appBridge"><summary>More</summary><iframe src="x"></iframe></details>',
  );
  expect(container.querySelector('strong')?.textContent).toBe('注意：');
  expect(container.querySelector('details')?.outerHTML).toBe(
    '<details id="user-content-appBridge"><summary>More</summary>&lt;iframe src="x"&gt;&lt;/iframe&gt;</details>',
  );
});

test('a remote image waits for a click; local ones and data do not', async () => {
  const onReadFileDataUrl = vi.fn(async () => 'data:image/png;base64,AA');
  render(
    <PlatformProvider actions={{ onReadFileDataUrl }}>
      <Markdown>
        {
          '![far](https://host.test/?secret) <img src="//other.test/a"> ![data](data:image/png;base64,BB) ![near](/tmp/図.png)'
        }
      </Markdown>
    </PlatformProvider>,
  );
  await screen.findByAltText('near');
  expect(onReadFileDataUrl.mock.calls).toEqual([['/tmp/図.png']]);
  expect(Array.from(document.querySelectorAll('img'), ({ alt }) => alt)).toEqual(['data', 'near']);
  fireEvent.click(screen.getByText(/host\.test/));
  expect(screen.getByAltText('far').getAttribute('src')).toBe('https://host.test/?secret');
});

test('a table keeps its state when text follows or a callback changes', () => {
  const table = '```datatable\n{"columns":[{"key":"a","label":"Name"}],"rows":[]}\n```';
  const { rerender } = render(<Markdown onUrlClick={vi.fn()}>{table}</Markdown>);
  fireEvent.click(screen.getByText('Name'));
  rerender(<Markdown onUrlClick={vi.fn()}>{`${table}\n\nMore`}</Markdown>);
  expect(screen.getByRole('columnheader').getAttribute('aria-sort')).toBe('ascending');
});

test('the pieces of a long text look like the whole, and only the last one is formatted again', () => {
  stopClock();
  const long = 'A paragraph of some length. '.repeat(60);
  const parts = [
    `1. one\n\n2. two\n\n   more\n\n3. ${long}\n\n4. four`,
    `\`\`\`ts\nconst a = 1;\n\n${long}\n\nconst b = 2;\n\`\`\``,
    `- a\n\n  ~~~\n  code\n\n  ${long}\n  ~~~\n\n- b`,
    `> quote\n>\n> ${long}\n\n| a | b |\n|---|---|\n| 1 | 2 |`,
    `${long}\n\n# Heading\n\n    indented\n\n    code`,
    `<details><summary>More</summary>\n\n${long}\n\n</details>\n\nThe end`,
  ];
  const html = (text: string) => draw(text).firstElementChild?.innerHTML.replace(/\s*\n\s*/g, '');
  // A definition prevents the splitting.
  const [text, definition] = [parts.join(`\n\n${long}\n\n`), '[x]: /x'];
  expect(html(text)).toBe(html(`${text}\n\n${definition}`));

  const { rerender } = render(<Markdown>{`${long}\n\n${long}\n\nThe`}</Markdown>);
  vi.mocked(renderMarkdown).mockClear();
  rerender(<Markdown>{`${long}\n\n${long}\n\nThe end`}</Markdown>);
  expect(vi.mocked(renderMarkdown).mock.calls.map(([piece]) => piece)).toEqual(['The end']);
});

test('a long text is drawn in steps, and the first one has its start', () => {
  const long = (name: string) => `${name} ${'of some length '.repeat(100)}\n\n`;
  const text = `${long('The start')}${long('More').repeat(8)}The end`;
  const firstStep = renderToStaticMarkup(<Markdown>{text}</Markdown>); // runs no effects, and so no further steps
  expect(firstStep).toContain('The start');
  expect(firstStep).not.toContain('The end');
  expect(draw(text).textContent).toMatch(/The start.*The end$/s);
});

// Without the limits, most of these would exceed the test's time limit.
test.each([
  ['emphasis', '*a '.repeat(15_000) + 'b* '.repeat(15_000)],
  ['emphasis in many paragraphs', `${'*a '.repeat(190)}${'b* '.repeat(190)}\n\n`.repeat(150)],
  ['quotes', '>'.repeat(100_000)],
  ['lists', '- '.repeat(50_000)],
  ['list items', '- a\n'.repeat(45_000)],
  ['brackets', '['.repeat(50_000) + ']'.repeat(50_000)],
  ['open links', '[a](b ('.repeat(20_000)],
  ['open comments', 'a <!--'.repeat(30_000)],
  ['nested elements', '<div>'.repeat(30_000)],
  ['cells', `${'|a'.repeat(2000)}\n${'|-'.repeat(2000)}\n${'a\n'.repeat(5000)}`],
  ['a word', `${'a'.repeat(190_000)}.`],
  ['dots', 'a.'.repeat(90_000)],
  ['addresses', 'a@'.repeat(90_000)],
  ['slashes', ' /a'.repeat(60_000)],
  ['slashes in a sentence', 'aは/'.repeat(45_000)],
  ['blanks', `a${' '.repeat(190_000)}b`],
  ['entities', '&a'.repeat(90_000)],
  ['escapes', '\\!'.repeat(90_000)],
  ['images', '!'.repeat(190_000)],
  ['underlines', 'a\n=\n'.repeat(40_000)],
  ['lazy lines', `> a\n${'b\n'.repeat(90_000)}`],
  ['references', `[a]: /${'x'.repeat(90_000)}\n\n${`${'[a] '.repeat(150)}\n\n`.repeat(30)}`],
  ['footnotes', '[^a]: '.repeat(20_000)],
])('a flood of %s is shown to its end', (_, text) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  expect(draw(`${text}\n\nThe end`).textContent).toMatch(/The end$/);
});

test('tags that are never closed are not repeated in every later paragraph', () => {
  const marks = Array.from({ length: 50 }, (_, id) => `<b id=${id}>`).join('');
  expect(draw(`<div>${marks}</div>${'<p>x</p>'.repeat(50)}`).querySelectorAll('b').length).toBeLessThan(300);
});

test('tables beyond the hundredth stay as they were written, each with its header', () => {
  stopClock();
  const drawn = draw('| a | b |\n|---|:-:|\n| 1 | 2 |\n\n'.repeat(102));
  expect(drawn.querySelectorAll('table')).toHaveLength(100);
  expect(drawn.textContent.split('| a | b |\n|---|:-:|')).toHaveLength(3);
});

test('a text has a limited number of rich blocks and images, and the rest stays readable', () => {
  stopClock();
  const onReadFileDataUrl = vi.fn(() => new Promise<string>(() => {}));
  const table = '```datatable\n{"columns":[{"key":"a"}],"rows":[]}\n```\n\n';
  const { container } = render(
    <PlatformProvider actions={{ onReadFileDataUrl }}>
      <Markdown>{table.repeat(32) + '![chart](/a.png)\n\n'.repeat(102)}</Markdown>
    </PlatformProvider>,
  );
  expect(['table', 'pre'].map((name) => container.querySelectorAll(name).length)).toEqual([30, 2]);
  expect(onReadFileDataUrl).toHaveBeenCalledTimes(100);
  expect(screen.getAllByText('chart')).toHaveLength(102);
});

test.each([
  ['src/a.ts', 'src/a.ts'],
  ['/src/a.ts:12:3', '/src/a.ts'],
  ['./a.md#L12', './a.md'],
  ['~/売上.xlsx', '~/売上.xlsx'],
  ['./仕事/', './仕事/'],
  ['src/components', 'src/components'],
  ['../LICENSE', '../LICENSE'],
  ['./setup.deb', './setup.deb'],
  ['javascript:alert(1)', undefined],
  ['ann@example.com', undefined],
  ['example.com/a', undefined],
  ['https://host.test/a.md', undefined],
  ['%2F%2Fhost.test/a.md', undefined],
])('the link %j names the file %j', (target, path) => expect(filePathOf(target)).toBe(path));

test('a heading folds everything up to the next heading of its level', () => {
  render(
    <CollapsibleMarkdownProvider>
      <Markdown collapsible>{'# A\n\n## B\n\ninner\n\n# Empty\n\n# C\n\nother'}</Markdown>
    </CollapsibleMarkdownProvider>,
  );
  const states = () => screen.getAllByRole('button').map((button) => button.getAttribute('aria-expanded'));
  expect(states()).toEqual(['true', 'true', 'true']);
  expect(screen.getByText('A').parentElement?.parentElement?.textContent).toMatch(/^A\s*B\s*inner\s*$/);
  fireEvent.click(screen.getByText('C'));
  expect(states()).toEqual(['true', 'true', 'false']);
});
