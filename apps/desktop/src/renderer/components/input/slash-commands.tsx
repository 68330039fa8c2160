/*
 * Defines the commands that a slash menu can offer, and draws the content of a command's row. The
 * mode commands are derived from the shared permission settings, in the order of
 * `PERMISSION_MODE_ORDER`, while `ultrathink` is written out by hand. The groups are plain data,
 * and what a command does is up to the code that receives its id.
 */
import { PERMISSION_MODE_ORDER, type PermissionMode } from '@zorva-agent/core';
import { PERMISSION_MODE_CONFIG } from '@zorva-agent/shared/permissions/modes';
import { Brain } from 'lucide-react';
import type { ReactNode } from 'react';
import { Glyph } from '@/components/icons/glyph.tsx';
import { CheckMark } from './check-mark.tsx';

/**
 * A mode's id is the `PermissionMode` value itself, so once `ultrathink` is ruled out, the id can
 * be used as a mode without a lookup.
 */
export type SlashCommandId = PermissionMode | 'ultrathink';

export interface SlashCommand {
  id: SlashCommandId;
  label: string;
  /** The "/" menu searches this text, but does not show it. */
  description: string;
  icon: ReactNode;
}

export interface CommandGroup {
  id: string;
  label?: string;
  commands: readonly SlashCommand[];
}

/**
 * Built once, when the module loads, so everything that imports it shares the same objects and
 * icon elements.
 */
export const DEFAULT_SLASH_COMMAND_GROUPS: readonly CommandGroup[] = [
  {
    id: 'modes',
    label: 'Modes',
    commands: PERMISSION_MODE_ORDER.map((mode) => ({
      id: mode,
      label: PERMISSION_MODE_CONFIG[mode].displayName,
      description: PERMISSION_MODE_CONFIG[mode].description,
      icon: <PermissionModeIcon mode={mode} className="size-3.5" />,
    })),
  },
  {
    id: 'features',
    label: 'Features',
    commands: [
      {
        id: 'ultrathink',
        label: 'Ultrathink',
        description: 'Extended reasoning for complex problems',
        icon: <Brain className="size-3.5" />,
      },
    ],
  },
];

export function PermissionModeIcon({ mode, className }: { mode: PermissionMode; className?: string }) {
  return (
    <Glyph className={className}>
      <path d={PERMISSION_MODE_CONFIG[mode].svgPath} />
    </Glyph>
  );
}

/**
 * Returns a fragment, so the parent must lay the parts out in a flex row. Without that, the label
 * would neither fill the free space nor push the check mark to the end.
 */
export function CommandItemContent({ command, isActive }: { command: SlashCommand; isActive: boolean }) {
  return (
    <>
      <span className="shrink-0 text-muted-foreground">{command.icon}</span>
      <span className="flex-1 truncate">{command.label}</span>
      <CheckMark isChecked={isActive} />
    </>
  );
}
