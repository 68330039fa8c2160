import type { ComponentType, ReactNode } from 'react';

export type ControlType =
  | { type: 'boolean' }
  | { type: 'string'; placeholder?: string }
  | { type: 'textarea'; placeholder?: string; rows?: number }
  | { type: 'number'; min?: number; max?: number; step?: number }
  | { type: 'select'; options: { label: string; value: string }[] };

export type PropValues = Record<string, unknown>;

/** Describes a property in the panel: its initial value and the control that changes it. */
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

/** The categories of the sidebar, in the order in which it shows them. Every entry must have one of them. */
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
  /** Returns values for properties that have no control in the panel. A value from a control has precedence. */
  mockData?: () => PropValues;
  wrapper?: ComponentType<{ children: ReactNode }>;
  /**
   * Where the preview shows the component: by default in the centre. With "top" it begins at the top and can be
   * scrolled. With "full" it fills the whole preview.
   */
  layout?: 'centered' | 'top' | 'full';
}

export interface CategoryGroup {
  name: Category;
  components: ComponentEntry[];
}
