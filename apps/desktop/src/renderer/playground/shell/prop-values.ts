import type { ComponentEntry, ComponentVariant, PropValues } from '../registry/types.ts';

/** Returns the default values of the entry's properties, overridden by those of the variant. */
export function startingValues(entry: ComponentEntry, variant?: ComponentVariant): PropValues {
  return {
    ...Object.fromEntries(entry.props.map(({ name, defaultValue }) => [name, defaultValue])),
    ...variant?.props,
  };
}

/** Returns the properties that the component receives. */
export function mergeProps(entry: ComponentEntry, values: PropValues): PropValues {
  return { ...startingValues(entry), ...entry.mockData?.(), ...values };
}

/**
 * Returns the number in a field, or the nearest allowed number. An empty field counts as 0. The interval of a timer
 * must not be 0, so a field for an interval needs a higher `min`.
 */
export function boundedNumber(
  text: string,
  { min = -Infinity, max = Infinity }: { min?: number; max?: number },
): number {
  return Math.min(max, Math.max(min, Number(text) || 0));
}
