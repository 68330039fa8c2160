/**
 * Calls `act` after all of the page's own listeners, even if one of them has stopped the event. Does not call `act` if
 * the page has prevented the event's default action. So the page can handle a key or a click itself.
 */
export function afterPage<Type extends keyof WindowEventMap>(
  view: Window,
  type: Type,
  act: (event: WindowEventMap[Type]) => void,
): void {
  const actOnce = (event: WindowEventMap[Type]) => {
    if (!event.defaultPrevented) act(event);
  };
  const prepare = (event: WindowEventMap[Type]) => {
    // Adds the listener again at each event. Listeners run in the order in which they were added, so this one runs last.
    view.removeEventListener(type, actOnce);
    view.addEventListener(type, actOnce);
    for (const stop of ['stopPropagation', 'stopImmediatePropagation'] as const) {
      event[stop] = () => {
        Event.prototype[stop].call(event);
        queueMicrotask(() => actOnce(event)); // runs right after the listener that stopped the event
      };
    }
  };
  view.addEventListener(type, prepare, { capture: true });
}
