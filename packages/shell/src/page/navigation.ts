/*
 * Puts listeners on three ways out of the site: the `navigate` event, `window.open`, and clicks
 * that ask for a new window. Each one cancels the browser's action and passes the address to
 * `report`.
 */
import type { FromPage } from '../wire.ts';
import { afterPage } from './after-page.ts';

/**
 * Prevents the page from leaving its own site and from opening windows. Reports the refused addresses to the main
 * process.
 */
export function stayInside(report: (message: FromPage) => void): void {
  const refuseWindow = (address: string) => {
    report({ kind: 'new-window', url: new URL(address, document.baseURI).href });
  };

  navigation.addEventListener('navigate', (event) => {
    const { origin, href } = new URL(event.destination.url);
    // An address such as `mailto:` has the origin `null`, so it counts as leaving.
    if (origin === location.origin || event.downloadRequest !== null) return;
    event.preventDefault();
    report({ kind: 'leaving', url: href });
  });
  window.open = (address) => {
    if (address) refuseWindow(String(address));
    return null;
  };
  for (const type of ['click', 'auxclick'] as const) {
    afterPage(window, type, (event) => {
      const path = event.composedPath().filter((node) => node instanceof Element);
      const link = path.find((node) => node.matches('a[*|href], area[href]')); // links in SVG have `xlink:href`
      if (!link || !opensWindow(event, link)) return;
      event.preventDefault();
      refuseWindow(link.getAttribute('href') ?? link.getAttribute('xlink:href') ?? '');
    });
  }
}

function opensWindow({ button, ctrlKey, metaKey, shiftKey }: MouseEvent, link: Element): boolean {
  const hasOtherTarget = !['', '_self', '_parent', '_top'].includes(link.getAttribute('target') ?? '');
  // The middle button opens a window by itself, the left one only with a modifier key or a foreign
  // `target`. The right button, 2, also fires `auxclick` but gives false here.
  return button === 1 || (button === 0 && (ctrlKey || metaKey || shiftKey || hasOtherTarget));
}
