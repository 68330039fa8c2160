/*
 * Streams a Markdown answer with two diagrams through the renderer and counts the pictures after
 * each character, with a fake worker in place of the real layout.
 */
import { act, cleanup, render, waitFor } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { Markdown } from '../markdown/markdown.tsx';
// Loads the lazy block in advance. Without this, the test would miss a diagram that is drawn before its fence is
// closed.
import './mermaid-block.tsx';

/**
 * The code of each layout request, in order. A diagram that is laid out twice would be listed
 * twice.
 */
const laidOut: string[] = [];
vi.stubGlobal(
  'Worker',
  class extends EventTarget {
    postMessage(code: string) {
      laidOut.push(code);
      this.dispatchEvent(new MessageEvent('message', { data: '<svg width="200" height="100"></svg>' }));
    }
  },
);
vi.mock('../code/code-block.tsx', () => ({ CodeBlock: ({ code }: { code: string }) => <pre>{code}</pre> }));
afterEach(cleanup);

test('a diagram is shown as code until its fence is closed, and is then laid out only once', async () => {
  const fence = (code: string) => `\`\`\`mermaid\n${code}\n\`\`\``;
  const [earlier, code] = ['graph LR\n  x --> y', 'graph TD\n  a --> b\n  b --> c'];
  const { container, rerender, unmount } = render(<Markdown>{fence(earlier)}</Markdown>);
  const countPictures = () => container.querySelectorAll('[data-diagram]').length;
  await waitFor(() => expect(countPictures()).toBe(1));

  const closed = `${fence(earlier)}\n\n${fence(code)}`;
  const answer = `${closed}\n\n## Why\n\nMore *follows*.`;
  // Starts where the first fence is complete. While even the last backtick of the second fence is
  // missing, the count must stay at 1.
  for (let length = fence(earlier).length; length <= answer.length; length++) {
    await act(async () => rerender(<Markdown>{answer.slice(0, length)}</Markdown>));
    expect(countPictures()).toBe(length < closed.length ? 1 : 2);
  }
  unmount();
  expect(render(<Markdown>{answer}</Markdown>).container.querySelectorAll('[data-diagram]')).toHaveLength(2);
  // The second mount above added no request, so its pictures came from those kept by the first.
  expect(laidOut).toEqual([earlier, code]);
});
