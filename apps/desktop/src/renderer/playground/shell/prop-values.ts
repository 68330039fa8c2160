import type { ComponentEntry, ComponentVariant, PropValues } from '../registry/types.ts';

/** A variant starts over from the defaults. */
export function startingValues(entry: ComponentEntry, variant?: ComponentVariant): PropValues {
  return {
    ...Object.fromEntries(entry.props.map(({ name, defaultValue }) => [name, defaultValue])),
    ...variant?.props,
  };
}

/** What the component is given. */
export function mergeProps(entry: ComponentEntry, values: PropValues): PropValues {
  return { ...startingValues(entry), ...entry.mockData?.(), ...values };
}

/** An emptied field counts as 0, or as the bound nearest to it: no timer gets a period of nothing. */
export function boundedNumber(
  text: string,
  { min = -Infinity, max = Infinity }: { min?: number; max?: number },
): number {
  return Math.min(max, Math.max(min, Number(text) || 0));
}
