/** The class names that all settings controls share. */
export const settingsUI = {
  label: 'text-sm font-medium',
  description: 'text-sm text-muted-foreground',
  descriptionSmall: 'text-xs text-muted-foreground',
  inset: 'px-4 py-3.5',
  card: 'overflow-hidden rounded-xl bg-background shadow-minimal',
  /** For elements that reach the edge of a card. Their focus ring is inside, because the card would cut it off. */
  pressable:
    'text-left ring-ring outline-none transition-colors ring-inset focus-visible:ring-1 enabled:hover:bg-foreground/3 disabled:cursor-not-allowed disabled:opacity-50',
} as const;
