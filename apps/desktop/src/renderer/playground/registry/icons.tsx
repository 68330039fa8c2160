/*
 * Turns a table of four icons into playground entries that differ only in their data. Each row
 * names a component, its starting classes and its variants, and one mapping at the end gives every
 * icon the same category and a single className control.
 */
import type { ComponentType } from 'react';
import { PanelLeftRounded } from '@/components/icons/panel-left-rounded.tsx';
import { SquarePenRounded } from '@/components/icons/square-pen-rounded.tsx';
import { ZorvaAgentsLogo } from '@/components/icons/zorva-agents-logo.tsx';
import { ZorvaAgentsSymbol } from '@/components/icons/zorva-agents-symbol.tsx';
import { defineEntry, text } from './define-entry.ts';
import type { ComponentEntry } from './types.ts';

/**
 * Takes the descriptive fields from ComponentEntry, so their types follow the registry's.
 */
interface Icon extends Pick<ComponentEntry, 'id' | 'name' | 'description'> {
  /**
   * Must accept className, the only prop that the entries set.
   */
  component: ComponentType<{ className?: string }>;
  /**
   * The starting value of the control, equal in each row to one of its looks, such as Medium for
   * the logo.
   */
  className: string;
  /** The CSS classes of each variant. */
  looks: Record<string, string>;
}

/**
 * Class names are written out in full because Tailwind finds them by scanning the source text;
 * names joined from parts would get no CSS.
 */
const icons: Icon[] = [
  {
    id: 'zorva-agents-logo',
    name: 'ZorvaAgentsLogo',
    description: 'Full Tolvan Agents branding logo with text',
    component: ZorvaAgentsLogo,
    className: 'h-[32px]',
    looks: { Small: 'h-[24px]', Medium: 'h-[32px]', Large: 'h-[48px]' },
  },
  {
    id: 'zorva-agents-symbol',
    name: 'ZorvaAgentsSymbol',
    description: 'The Tolvan Agents symbol: a letter T on a line, in the colour of the text around it',
    component: ZorvaAgentsSymbol,
    className: 'size-[24px]',
    looks: { Small: 'size-[16px]', Medium: 'size-[24px]', Large: 'size-[40px]' },
  },
  {
    id: 'panel-left-rounded',
    name: 'PanelLeftRounded',
    description: 'Sidebar toggle icon with rounded corners',
    component: PanelLeftRounded,
    className: 'size-[20px]',
    looks: { Default: 'size-[20px]', Large: 'size-[32px]', Muted: 'size-[20px] text-muted-foreground' },
  },
  {
    id: 'square-pen-rounded',
    name: 'SquarePenRounded',
    description: 'New chat/compose icon with rounded corners',
    component: SquarePenRounded,
    className: 'size-[20px]',
    looks: { Default: 'size-[20px]', Large: 'size-[32px]', Primary: 'size-[20px] text-foreground' },
  },
];

/**
 * className and looks are taken out so that only the entry's own fields are spread. A look such as
 * Small: "h-[24px]" becomes the variant named Small with that string as its className.
 */
export const iconComponents: ComponentEntry[] = icons.map(({ className, looks, ...entry }) =>
  defineEntry({
    ...entry,
    category: 'Icons',
    props: { className: text(className, "Styling classes that set the icon's size") },
    variants: Object.entries(looks).map(([name, look]) => ({ name, props: { className: look } })),
  }),
);
