import type { ComponentType, ReactNode } from 'react';

export type ControlType =
  | { type: 'boolean' }
  | { type: 'string'; placeholder?: string }
  | { type: 'textarea'; placeholder?: string; rows?: number }
  | { type: 'number'; min?: number; max?: number; step?: number }
  | { type: 'select'; options: { label: string; value: string }[] };

export type PropValues = Record<string, unknown>;

/** Describes how a property is edited, and its initial value. */
export interface Control<Value> {
  description?: string;
  control: ControlType;
  defaultValue: Value;
}

export interface PropDefinition extends Control<unknown> {
  name: string;
}

export interface ComponentVariant<Props = PropValues> {
  name: string;
  description?: string;
  props: Partial<Props>;
  /** True if the preview is meant to be empty. Any other empty preview is an error. */
  isEmpty?: boolean;
}

/**
 * The sidebar shows the categories in this order. An entry can have no other category, so the sidebar shows every
 * entry.
 */
export const CATEGORIES = [
  'Onboarding',
  'Agent Setup',
  'Chat',
  'Session List',
  'Edit Popover',
  'Turn Cards',
  'TurnCard Modes',
  'Fullscreen',
  'Action Cards',
  'Chat Messages',
  'Chat Inputs',
  'Toast Messages',
  'Markdown',
  'Icons',
  'OAuth',
] as const;

export type Category = (typeof CATEGORIES)[number];

export interface ComponentEntry {
  id: string;
  name: string;
  category: Category;
  description: string;
  component: ComponentType<PropValues>;
  props: PropDefinition[];
  variants?: ComponentVariant[];
  /**
   * Values for properties without a control. They override the default values, and are overridden by the current values
   * of the panel.
   */
  mockData?: () => PropValues;
  wrapper?: ComponentType<{ children: ReactNode }>;
  /**
   * If missing, the component is centred. With "top" it begins at the top and can be scrolled. With "full" it fills the
   * whole box.
   */
  layout?: 'centered' | 'top' | 'full';
}

export interface CategoryGroup {
  name: Category;
  components: ComponentEntry[];
}
