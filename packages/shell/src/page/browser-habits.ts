import type { FromPage } from '../wire.ts';
import { afterPage } from './after-page.ts';

/** Turns off the browser's own keys, context menu and file drops, except where the page itself handles the event. */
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
    // Stops the browser from opening a dropped file or link where the page does not handle the drop. A link can still
    // be dropped into a text field, which receives it as text.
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
  // Events inside a frame do not reach the page's listeners, so the frame's window gets listeners of its own. The
  // windows of frames from other sites cannot be accessed.
  const onLoad = ({ target }: Event) => {
    if (target instanceof HTMLIFrameElement && target.contentDocument?.defaultView)
      dropIn(target.contentDocument.defaultView);
  };
  document.addEventListener('load', onLoad, { capture: true });
}

/**
 * Whether the event happened in a text field. Does not recognise fields inside a frame, because a frame has its own
 * `Element` class.
 */
function isInField({ target }: Event): boolean {
  return target instanceof Element && target.closest('input, textarea, [contenteditable]') !== null;
}

const isMac = navigator.platform.startsWith('Mac');

function hasCommandKey({ ctrlKey, metaKey }: KeyboardEvent): boolean {
  return isMac ? metaKey : ctrlKey;
}

/**
 * True for shortcuts such as reload, new tab, print and task manager. False for shortcuts that edit text or belong to
 * the system.
 */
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
