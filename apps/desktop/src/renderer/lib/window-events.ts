import { useEffect, useEffectEvent } from 'react';

/** The events that parts of the page send to each other, so that they need not import each other. */
export interface WindowEvents {
  'zorva:insert-text': { text?: string };
  'zorva:focus-input': { sessionId?: string } | undefined;
  'zorva:paste-files': { files: File[] };
  'zorva:approve-plan': { sessionId?: string; text?: string };
  'zorva:approve-plan-with-compact': { sessionId?: string; planPath?: string };
  'zorva:edit-label': { sessionId: string; labelId: string };
}

type Name = keyof WindowEvents;

export function raiseWindowEvent<Event extends Name>(name: Event, detail: WindowEvents[Event]): void {
  window.dispatchEvent(new CustomEvent(name, { detail }));
}

/**
 * Moves the focus to the composer when a popover closes, unless the user has moved the focus elsewhere. Pass it to the
 * popover as `onCloseAutoFocus`.
 */
export function returnToComposer(event: Event): void {
  event.preventDefault();
  if (document.activeElement === document.body) raiseWindowEvent('zorva:focus-input', undefined);
}

/** Listens to an event. Returns a function that removes the listener. */
function onWindowEvent<Event extends Name>(name: Event, listener: (detail: WindowEvents[Event]) => void): () => void {
  const hear = (event: unknown) => {
    if (event instanceof CustomEvent) listener(event.detail ?? undefined);
  };
  window.addEventListener(name, hear);
  return () => window.removeEventListener(name, hear);
}

export function useWindowEvent<Event extends Name>(name: Event, listener: (detail: WindowEvents[Event]) => void): void {
  const hear = useEffectEvent(listener);
  useEffect(() => onWindowEvent(name, (detail) => hear(detail)), [name]);
}

/**
 * Calls the listener whenever the window gets the focus. Use this to load a file again whose changes are not reported,
 * because the user may have edited the file in another program.
 */
export function onWindowFocus(listener: () => void) {
  window.addEventListener('focus', listener);
  return () => window.removeEventListener('focus', listener);
}
