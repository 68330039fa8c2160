/*
 * Registers two slash command previews under the chat inputs. The first is an interactive demo
 * that takes no props from here and fills the full layout. The second shows the menu alone, with
 * controls for its filter field, and its two variants differ only in whether that field is shown.
 */
import { SlashCommandDemo, SlashCommandMenuPlayground } from '../demos/slash-commands.tsx';
import { defineEntry, text, toggle } from './define-entry.ts';
import type { ComponentEntry } from './types.ts';

export const slashCommandComponents: ComponentEntry[] = [
  defineEntry({
    id: 'slash-command-demo',
    name: 'Slash Command Demo',
    category: 'Chat Inputs',
    description: 'Interactive demo showing both button-triggered and inline slash command menus',
    component: SlashCommandDemo,
    layout: 'full',
  }),
  defineEntry({
    id: 'slash-command-menu',
    name: 'SlashCommandMenu',
    category: 'Chat Inputs',
    description: 'A command palette for slash commands',
    component: SlashCommandMenuPlayground,
    props: {
      showFilter: toggle(true, 'Show filter input above the menu'),
      filterPlaceholder: text('Search commands...', 'Placeholder text for filter input', 'Search...'),
    },
    variants: [
      { name: 'With Filter', props: { showFilter: true } },
      { name: 'Without Filter', props: { showFilter: false } },
    ],
  }),
];
