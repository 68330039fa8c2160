import type { FromPage } from '../wire.ts';
import { afterPage } from './after-page.ts';

/** Keeps the browser from doing what an application does not, where the page itself makes no use of it. */
export function dropBrowserHabits(report: (message: FromPage) => void, isDevelopment: boolean): void {
  const dropIn = (view: Window) => {
    afterPage(view, 'keydown', (event) => {
      if (event.isComposing || !isBrowserShortcut(event)) return;
      if (isDevelopment && /^F(5|12)$/.test(event.key)) return; // reload, developer tools
      event.preventDefault();
      if (hasCommandKey(event) && event.key.toLowerCase() === 'w') report({ kind: 'close' });
    });
    afterPage(view, 'contextmenu', (event) => {
      if (!isDevelopment) event.preventDefault();
    });
    // What is dropped where the page does not take it, the browser would open itself. A field takes a link as text.
    for (const type of ['dragover', 'drop'] as const) {
      afterPage(view, type, (event) => {
        const types = event.dataTransfer?.types ?? [];
        if (!event.dataTransfer || !(types.includes('Files') || (types.includes('text/uri-list') && !isInField(event))))
          return;
        event.preventDefault();
        event.dataTransfer.dropEffect = 'none';
      });
    }
  };
  dropIn(window);
  // A document that the page shows in a frame gets its own events. Those of another site cannot be reached.
  const onLoad = ({ target }: Event) => {
    if (target instanceof HTMLIFrameElement && target.contentDocument?.defaultView)
      dropIn(target.contentDocument.defaultView);
  };
  document.addEventListener('load', onLoad, { capture: true });
}

/** A field of a document in a frame is not recognised: a frame has its own `Element`. */
function isInField({ target }: Event): boolean {
  return target instanceof Element && target.closest('input, textarea, [contenteditable]') !== null;
}

const isMac = navigator.platform.startsWith('Mac');

function hasCommandKey({ ctrlKey, metaKey }: KeyboardEvent): boolean {
  return isMac ? metaKey : ctrlKey;
}

/** Reload, new tab, print, task manager and the like. The keys for editing text and those of the system stay. */
function isBrowserShortcut(event: KeyboardEvent): boolean {
  const { key, altKey, shiftKey } = event;
  if (altKey) return !isMac && /^(Home|[def])$/i.test(key);
  if (hasCommandKey(event)) {
    const kept = (shiftKey ? 'vz' : 'acvxyz') + (isMac ? 'hmq`' : '');
    return key.length === 1
      ? !kept.includes(key.toLowerCase())
      : /^(Tab|PageUp|PageDown)$/.test(key) || (shiftKey && key === 'Delete');
  }
  return /^F\d+$/.test(key) || (shiftKey && key === 'Escape');
}
