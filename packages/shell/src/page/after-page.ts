/**
 * Acts on an event after everybody in the page has had it, also where one of them kept it from going on. So the page's own
 * use of a key or a click comes first, and what it has dealt with is left alone.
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
    // Listeners run in the order in which they came: this makes it the last one.
    view.removeEventListener(type, actOnce);
    view.addEventListener(type, actOnce);
    for (const stop of ['stopPropagation', 'stopImmediatePropagation'] as const) {
      event[stop] = () => {
        Event.prototype[stop].call(event);
        queueMicrotask(() => actOnce(event)); // still in time: right after the listener that stopped it
      };
    }
  };
  view.addEventListener(type, prepare, { capture: true });
}
