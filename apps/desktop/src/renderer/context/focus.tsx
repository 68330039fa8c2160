import { type ReactNode, type RefObject, useCallback, useEffect, useMemo, useState } from 'react';
import { createRequiredContext } from './required.ts';

/** The focus zones of the window, in the order in which Tab moves through them. */
export const ZONE_ORDER = ['sidebar', 'session-list', 'chat'] as const;

export type FocusZoneId = (typeof ZONE_ORDER)[number];

export type FocusIntent = 'keyboard' | 'click' | 'programmatic';

export interface FocusZoneOptions {
  intent?: FocusIntent;
  /**
   * Whether the keyboard focus moves into the zone. By default true, except after a click, which has moved the focus
   * already.
   */
  moveFocus?: boolean;
}

interface FocusZone {
  id: FocusZoneId;
  ref: RefObject<HTMLElement | null>;
  focusFirst?: () => void;
}

interface FocusState {
  zone: FocusZoneId | null;
  intent: FocusIntent | null;
  /**
   * Whether the current zone must take the keyboard focus. True only for one render after a request, so that later
   * changes in the zone do not move the focus again.
   */
  shouldMoveDOMFocus: boolean;
}

interface FocusContextValue {
  currentZone: FocusZoneId | null;
  focusState: FocusState;
  registerZone(zone: FocusZone): void;
  unregisterZone(id: FocusZoneId): void;
  /** Makes the zone the current one. Does nothing if the zone is hidden. */
  focusZone(id: FocusZoneId, options?: FocusZoneOptions): void;
  focusNextZone(): void;
  focusPreviousZone(): void;
  isZoneFocused(id: FocusZoneId): boolean;
  hasNextZone(): boolean;
  /** Whether keys can reach the zone. False for a zone in a collapsed part of the window, which stays registered. */
  isZoneShown(id: FocusZoneId): boolean;
  /**
   * Whether a control of the main panel, the title bar or an overlay has the focus. Tab then moves to the next control
   * instead of the next zone.
   */
  isOnControl(): boolean;
}

const [FocusContext, useFocusContext] = createRequiredContext<FocusContextValue>(
  'useFocusContext must be used within a FocusProvider',
);

export { useFocusContext };

export function FocusProvider({ children }: { children: ReactNode }) {
  const [zones] = useState(() => new Map<FocusZoneId, FocusZone>());
  const [focusState, setFocusState] = useState<FocusState>({
    zone: 'chat', // so that the user can write as soon as the window shows a chat
    intent: null,
    shouldMoveDOMFocus: false,
  });

  useEffect(() => {
    if (!focusState.shouldMoveDOMFocus) return undefined;
    const timer = setTimeout(() => setFocusState((state) => ({ ...state, shouldMoveDOMFocus: false })));
    return () => clearTimeout(timer);
  }, [focusState]);

  const registerZone = useCallback((zone: FocusZone) => void zones.set(zone.id, zone), [zones]);
  const unregisterZone = useCallback((id: FocusZoneId) => void zones.delete(id), [zones]);
  const isZoneShown = useCallback(
    (id: FocusZoneId) => zones.has(id) && !zones.get(id)?.ref.current?.closest('[inert]'),
    [zones],
  );
  const focusZone = useCallback(
    (id: FocusZoneId, { intent = 'programmatic', moveFocus = intent !== 'click' }: FocusZoneOptions = {}) => {
      const zone = zones.get(id);
      if (!zone || !isZoneShown(id)) return;
      setFocusState({ zone: id, intent, shouldMoveDOMFocus: moveFocus });
      if (!moveFocus) return;
      if (zone.focusFirst) zone.focusFirst();
      else zone.ref.current?.focus();
    },
    [zones, isZoneShown],
  );

  const value = useMemo((): FocusContextValue => {
    const { zone } = focusState;
    const position = zone ? ZONE_ORDER.indexOf(zone) : -1;
    /** The visible zones except the current one, in the order in which Tab reaches them. */
    const otherZones = () =>
      [...ZONE_ORDER.slice(position + 1), ...ZONE_ORDER.slice(0, Math.max(0, position))].filter(isZoneShown);
    const enter = (id?: FocusZoneId) => id && focusZone(id, { intent: 'keyboard' });
    const elementOf = (id: FocusZoneId) => zones.get(id)?.ref.current;
    return {
      currentZone: zone,
      focusState,
      registerZone,
      unregisterZone,
      focusZone,
      focusNextZone: () => enter(otherZones()[0]),
      focusPreviousZone: () => enter(otherZones().at(-1)),
      isZoneFocused: (id) => id === zone,
      hasNextZone: () => otherZones().length > 0,
      isZoneShown,
      isOnControl() {
        const focused = document.activeElement;
        if (!focused || focused === document.body || focused === elementOf('chat')) return false;
        return !elementOf('sidebar')?.contains(focused) && !elementOf('session-list')?.contains(focused);
      },
    };
  }, [focusState, zones, registerZone, unregisterZone, focusZone, isZoneShown]);
  return <FocusContext value={value}>{children}</FocusContext>;
}
