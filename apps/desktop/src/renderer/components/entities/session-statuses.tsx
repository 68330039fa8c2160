import type { EntityColor, StatusConfig } from '@zorva-agent/core';
import { getDefaultStatusColor, resolveEntityColor } from '@zorva-agent/shared/colors';
import { isEmoji } from '@zorva-agent/shared/icons/emoji';
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { useAtomValue } from 'jotai';
import { useMemo, type ReactNode } from 'react';
import { statusConfigsAtom } from '@/atoms/workspace-data.ts';
import { useTheme } from '@/context/theme.tsx';
import { StatusIcon } from './status-icon.tsx';

export type SessionStatusId = string;

/** A status with everything that is needed to draw it. */
export interface SessionStatus extends Pick<StatusConfig, 'id' | 'label' | 'category' | 'isFixed' | 'isDefault'> {
  color?: EntityColor;
  resolvedColor: string;
  icon: ReactNode;
  /** False for an emoji, because it has its own colours. */
  iconColorable: boolean;
}

/** Returns the statuses of the current workspace, in order. */
export function useSessionStatuses(): SessionStatus[] {
  const configs = useAtomValue(statusConfigsAtom);
  const { isDark } = useTheme();
  return useMemo(() => configs.map((config) => statusConfigToSessionStatus(config, isDark)), [configs, isDark]);
}

export function statusConfigToSessionStatus({ icon, ...config }: StatusConfig, isDark: boolean): SessionStatus {
  return {
    ...config,
    resolvedColor: resolveEntityColor(config.color ?? getDefaultStatusColor(config.id), isDark),
    icon: <StatusIcon statusId={config.id} icon={icon} size="xs" bare />,
    iconColorable: !(icon && isEmoji(icon)),
  };
}

export function getState(statusId: SessionStatusId, statuses: SessionStatus[]): SessionStatus | undefined {
  return statuses.find(({ id }) => id === statusId);
}

/** Shows the icon of a status in its colour, or a dot if the workspace does not have the status. */
export function StatusGlyph({ statusId, className }: { statusId: SessionStatusId; className?: string }) {
  const status = getState(statusId, useSessionStatuses());
  return (
    <span
      aria-hidden
      className={cn('flex size-3.5 shrink-0 items-center justify-center leading-none text-foreground', className)}
      style={{ color: status?.iconColorable ? status.resolvedColor : undefined }}
    >
      {status ? status.icon : <span className="text-[9px]">●</span>}
    </span>
  );
}
