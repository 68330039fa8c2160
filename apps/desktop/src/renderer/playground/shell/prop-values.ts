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
 * Returns the number in a field, moved into the bounds. An empty field counts as 0. With a minimum above 0, the
 * interval of a timer can therefore never become 0.
 */
export function boundedNumber(
  text: string,
  { min = -Infinity, max = Infinity }: { min?: number; max?: number },
): number {
  return Math.min(max, Math.max(min, Number(text) || 0));
}
