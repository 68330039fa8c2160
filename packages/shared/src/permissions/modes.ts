import { PERMISSION_MODE_ORDER, type PermissionMode } from '@zorva-agent/core';

interface PermissionModeConfig {
  displayName: string;
  shortName: string;
  /** Shown beside the name in a form. */
  summary: string;
  description: string;
  /** The path of the mode's icon, in a square of 24 units. The icon is drawn as an outline. */
  svgPath: string;
  /** `border` is the colour for the edge of a badge with the class "shadow-tinted". */
  colorClass: { text: string; bg: string; border: string };
}

/** The texts and the appearance of each mode. */
export const PERMISSION_MODE_CONFIG: Readonly<Record<PermissionMode, PermissionModeConfig>> = {
  safe: {
    displayName: 'Explore',
    shortName: 'Explore',
    summary: '読み取り専用',
    description: 'Read-only exploration. Blocks writes, never prompts.',
    svgPath: 'M12 3a9 9 0 1 0 0 18 9 9 0 0 0 0-18Z M16 8l-2.4 5.6L8 16l2.4-5.6Z',
    colorClass: {
      text: 'text-foreground/70',
      bg: 'bg-foreground/5',
      border: '[--shadow-color:var(--foreground-rgb)]',
    },
  },
  ask: {
    displayName: 'Ask to Edit',
    shortName: 'Ask',
    summary: '編集前に確認',
    description: 'Prompts before making edits.',
    svgPath: 'M12 3a9 9 0 1 0 0 18 9 9 0 0 0 0-18Z M12 11v5 M12 8h.01',
    colorClass: { text: 'text-info-text', bg: 'bg-info/10', border: '[--shadow-color:var(--info-rgb)]' },
  },
  'allow-all': {
    displayName: 'Execute',
    shortName: 'Execute',
    summary: '自動実行',
    description: 'Automatic execution, no prompts.',
    svgPath: 'M4 11a8 8 0 0 1 14-4l2 2 M20 4v5h-5 M20 13a8 8 0 0 1-14 4l-2-2 M4 20v-5h5',
    colorClass: { text: 'text-accent-text', bg: 'bg-accent/5', border: '[--shadow-color:var(--accent-rgb)]' },
  },
};

/** Returns the modes that Shift+Tab cycles through: the enabled ones, or all modes if fewer than two are enabled. */
export function getModeCycle(enabledModes: readonly PermissionMode[] = []): readonly PermissionMode[] {
  return enabledModes.length >= 2 ? enabledModes : PERMISSION_MODE_ORDER;
}

/** Returns the mode that Shift+Tab switches to. */
export function nextPermissionMode(mode: PermissionMode, enabledModes?: readonly PermissionMode[]): PermissionMode {
  const cycle = getModeCycle(enabledModes);
  return cycle[(cycle.indexOf(mode) + 1) % cycle.length] ?? mode;
}
