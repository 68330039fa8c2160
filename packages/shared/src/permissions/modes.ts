import type { PermissionMode } from '@zorva-agent/core';

export interface PermissionModeConfig {
  displayName: string;
  shortName: string;
  description: string;
  /** Outline of the mode's icon in a 24-unit square, drawn with a stroke and no fill. */
  svgPath: string;
  colorClass: { text: string; bg: string; border: string };
}

/** The order in which the modes are listed, and cycled through unless a workspace names its own. */
export const PERMISSION_MODE_ORDER: readonly PermissionMode[] = ['safe', 'ask', 'allow-all'];

export const PERMISSION_MODE_CONFIG: Readonly<Record<PermissionMode, PermissionModeConfig>> = {
  safe: {
    displayName: 'Explore',
    shortName: 'Explore',
    description: 'Read-only exploration. Blocks writes, never prompts.',
    svgPath: 'M12 3a9 9 0 1 0 0 18 9 9 0 0 0 0-18Z M16 8l-2.4 5.6L8 16l2.4-5.6Z',
    colorClass: { text: 'text-foreground/60', bg: 'bg-foreground/60', border: 'border-foreground/60' },
  },
  ask: {
    displayName: 'Ask to Edit',
    shortName: 'Ask',
    description: 'Prompts before making edits.',
    svgPath: 'M12 3a9 9 0 1 0 0 18 9 9 0 0 0 0-18Z M12 11v5 M12 8h.01',
    colorClass: { text: 'text-info', bg: 'bg-info', border: 'border-info' },
  },
  'allow-all': {
    displayName: 'Execute',
    shortName: 'Execute',
    description: 'Automatic execution, no prompts.',
    svgPath: 'M4 11a8 8 0 0 1 14-4l2 2 M20 4v5h-5 M20 13a8 8 0 0 1-14 4l-2-2 M4 20v-5h5',
    colorClass: { text: 'text-accent', bg: 'bg-accent', border: 'border-accent' },
  },
};

/** The mode that Shift+Tab goes to. Fewer than two modes make no cycle: then all count. */
export function nextPermissionMode(mode: PermissionMode, enabledModes: readonly PermissionMode[] = []): PermissionMode {
  const cycle = enabledModes.length >= 2 ? enabledModes : PERMISSION_MODE_ORDER;
  return cycle[(cycle.indexOf(mode) + 1) % cycle.length] ?? mode;
}
