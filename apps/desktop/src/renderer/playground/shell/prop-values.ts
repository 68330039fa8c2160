import type { ComponentEntry, ComponentVariant, PropValues } from '../registry/types.ts';

/**
 * Returns the values with which the panel starts. The values of the variant replace the default values of the entry.
 */
export function startingValues(entry: ComponentEntry, variant?: ComponentVariant): PropValues {
  return {
    ...Object.fromEntries(entry.props.map(({ name, defaultValue }) => [name, defaultValue])),
    ...variant?.props,
  };
}

/**
 * Returns the properties that the component receives. The sample data replace the default values, and the current
 * values of the panel replace both.
 */
export function mergeProps(entry: ComponentEntry, values: PropValues): PropValues {
  return { ...startingValues(entry), ...entry.mockData?.(), ...values };
}

/**
 * Returns the number in a field, or the nearest allowed number. An empty field counts as 0. If 0 would cause trouble,
 * as for the interval of a timer, the field needs a higher `min`.
 */
export function boundedNumber(
  text: string,
  { min = -Infinity, max = Infinity }: { min?: number; max?: number },
): number {
  return Math.min(max, Math.max(min, Number(text) || 0));
}
