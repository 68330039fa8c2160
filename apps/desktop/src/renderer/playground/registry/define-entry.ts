import type { ComponentType } from 'react';
import type { ComponentEntry, ComponentVariant, Control, PropValues } from './types.ts';

export type Controls<Props> = { [Name in keyof Props]?: Control<Props[Name]> };

export interface EntryDefinition<Props> extends Omit<ComponentEntry, 'component' | 'props' | 'variants' | 'mockData'> {
  component: ComponentType<Props>;
  /** The controls by property name, in the order in which the panel shows them. */
  props?: NoInfer<Controls<Props>>;
  variants?: NoInfer<ComponentVariant<Props>>[];
  mockData?: () => NoInfer<Partial<Props>>;
}

/**
 * Defines an entry of the registry. Types ensure that the controls, variants and sample data fit the component. The
 * returned entry has a general type, so that all entries can be in one list.
 */
export function defineEntry<Props extends object>({ props = {}, ...entry }: EntryDefinition<Props>): ComponentEntry {
  const controls = Object.entries(props as Record<string, Control<unknown>>);
  return {
    ...entry,
    component: entry.component as ComponentType<PropValues>,
    props: controls.map(([name, control]) => ({ name, ...control })),
  };
}

export function toggle(defaultValue: boolean, description: string): Control<boolean> {
  return { defaultValue, description, control: { type: 'boolean' } };
}

export function text(defaultValue: string, description: string, placeholder?: string): Control<string> {
  return { defaultValue, description, control: { type: 'string', placeholder } };
}

export function textarea(
  defaultValue: string,
  description: string,
  field: { placeholder?: string; rows?: number } = {},
): Control<string> {
  return { defaultValue, description, control: { type: 'textarea', ...field } };
}

/** A field for a number. The component only receives values within the bounds. */
export function number<Default extends number | undefined>(
  defaultValue: Default,
  description: string,
  bounds: { min?: number; max?: number; step?: number } = {},
): Control<number | NoInfer<Default>> {
  return { defaultValue, description, control: { type: 'number', ...bounds } };
}

/** A menu. `labels` contains the label of each value. */
export function select<Value extends string>(
  defaultValue: NoInfer<Value>,
  description: string,
  labels: Record<Value, string>,
): Control<NoInfer<Value>> {
  const options = Object.entries<string>(labels).map(([value, label]) => ({ label, value }));
  return { defaultValue, description, control: { type: 'select', options } };
}
