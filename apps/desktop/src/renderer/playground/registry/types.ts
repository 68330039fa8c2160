import type { ComponentType, ReactNode } from 'react';

export type ControlType =
  | { type: 'boolean' }
  | { type: 'string'; placeholder?: string }
  | { type: 'textarea'; placeholder?: string; rows?: number }
  | { type: 'number'; min?: number; max?: number; step?: number }
  | { type: 'select'; options: { label: string; value: string }[] };

export type PropValues = Record<string, unknown>;

/** How a property is edited, and what it starts as. */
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
  /** It means to show nothing. Any other blank preview is a fault. */
  isEmpty?: boolean;
}

/** In the sidebar's order. There are no others, so that no entry can be left out of it. */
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
  /** What no control can edit. It lies over the defaults and under the current values. */
  mockData?: () => PropValues;
  wrapper?: ComponentType<{ children: ReactNode }>;
  /** Centred when absent. "top" scrolls from the top; "full" lays itself out over the whole box. */
  layout?: 'centered' | 'top' | 'full';
}

export interface CategoryGroup {
  name: Category;
  components: ComponentEntry[];
}
