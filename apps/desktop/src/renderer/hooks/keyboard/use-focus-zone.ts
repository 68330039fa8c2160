import { useCallback, useEffect, useEffectEvent, useRef } from 'react';
import { type FocusZoneId, type FocusZoneOptions, useFocusContext } from '@/context/focus.tsx';

interface Options {
  zoneId: FocusZoneId;
  onFocus?: () => void;
  onBlur?: () => void;
  /** Moves the focus into the zone. If absent, the element of `zoneRef` gets the focus. */
  focusFirst?: () => void;
}

/** Registers the component as a focus zone of the window while it is mounted. */
export function useFocusZone<Element extends HTMLElement = HTMLDivElement>(options: Options) {
  const { zoneId, onFocus, onBlur, focusFirst } = options;
  const { focusState, registerZone, unregisterZone, focusZone } = useFocusContext();
  const zoneRef = useRef<Element>(null);
  const isFocused = focusState.zone === zoneId;

  useEffect(() => {
    registerZone({ id: zoneId, ref: zoneRef, focusFirst });
    return () => unregisterZone(zoneId);
  }, [zoneId, focusFirst, registerZone, unregisterZone]);

  const wasFocused = useRef(isFocused);
  const tell = useEffectEvent(() => (isFocused ? onFocus : onBlur)?.());
  useEffect(() => {
    if (wasFocused.current !== isFocused) tell();
    wasFocused.current = isFocused;
  }, [isFocused]);

  return {
    zoneRef,
    isFocused,
    shouldMoveDOMFocus: isFocused && focusState.shouldMoveDOMFocus,
    intent: isFocused ? focusState.intent : null,
    focus: useCallback((how?: FocusZoneOptions) => focusZone(zoneId, how), [focusZone, zoneId]),
  };
}
