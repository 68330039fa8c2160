/*
 * Checks that a text cut off anywhere is drawn as a beginning of the finished text, so that
 * nothing already shown changes. A second test limits how much an unclosed mark can hold back.
 */
import { render } from '@testing-library/react';
import { expect, test } from 'vitest';
import { withoutUnfinishedMarkup } from './arriving-text.ts';
import { Markdown } from './markdown.tsx';

/** Returns what a reader sees, with the headings marked. */
function drawn(text: string): string {
  const { container, unmount } = render(<Markdown>{text}</Markdown>);
  // Text content alone would not reveal a line that becomes a heading for a moment; the added "#"
  // does.
  for (const heading of container.querySelectorAll('h2')) heading.prepend('#');
  const shown = container.textContent.replace(/\s+/g, '');
  unmount();
  return shown;
}

const ANSWER = `合計は**最後に一度だけ**丸めます。詳しくは[設計の説明](https://example.com/design?a=1)と\`formatPrice\`を参照。

## 変更点
次の点が変わります。
- 税は *別に* 集計します
- [x] 済み: 3 * 4 = 12、a < b、配列は items[0] です
  1. 段階 **一**

| 項目 | 変更後 |
|---|---:|
| 税 (10 %) | **123** 円 |

<details><summary>補足</summary>中身</details>

~~~ts
const [first] = lines; // "\`"
- 1
~~~

![構成図](https://example.com/a.png)

以上です。`;

test('what has been shown of an arriving text stays as it is when more arrives', () => {
  const complete = drawn(ANSWER);
  const texts = new Set(Array.from(ANSWER, (_, length) => withoutUnfinishedMarkup(ANSWER.slice(0, length))));
  // Without this, a function that returned almost nothing would pass, since an empty text begins
  // every text.
  expect(texts.size).toBeGreaterThan(100);
  expect(Array.from(texts, drawn).filter((shown) => !complete.startsWith(shown))).toEqual([]);
});

test('marks that are never closed hold back only a little text', () => {
  const text = `A price of 5* and [more ${'text '.repeat(100)}`;
  // Over 500 characters follow the marks, more than the 300 that may be held back.
  expect(withoutUnfinishedMarkup(text)).toBe(text);
  expect(withoutUnfinishedMarkup(`${text}\n\nThe end`)).toContain('The end');
});
