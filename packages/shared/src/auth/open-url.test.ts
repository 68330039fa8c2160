/*
 * Checks that openUrl passes a web address on unchanged, and that refused addresses, even an empty
 * one, never reach the opener.
 */
import { expect, test } from 'vitest';
import { openUrl, setUrlOpener } from './open-url.ts';

test('only web pages are opened', async () => {
  const opened: string[] = [];
  setUrlOpener(async (url) => void opened.push(url));
  for (const url of ['file:///etc/passwd', 'javascript:alert(1)', 'app://x', 'example.com', '']) {
    await expect(openUrl(url)).rejects.toThrow('Only http and https');
  }
  await openUrl('https://example.com/?a=b');
  expect(opened).toEqual(['https://example.com/?a=b']);
});
