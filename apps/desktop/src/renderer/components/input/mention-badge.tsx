import { X } from 'lucide-react';
import type { MentionItemType } from '@zorva-agent/shared/mentions';
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { Chip } from '@zorva-agent/ui/ui/chip.tsx';
import type { LoadedSkill, LoadedSource } from '../../../shared/types.ts';
import { useMentionIcon } from './use-mention-icon.ts';

export interface ParsedMention {
  id: string;
  type: MentionItemType;
  label: string;
  skill?: LoadedSkill;
  source?: LoadedSource;
}

interface MentionBadgeProps extends Omit<ParsedMention, 'id'> {
  workspaceId?: string;
  title?: string;
  onRemove?(): void;
  className?: string;
}

export function MentionBadge({ type, label, skill, source, workspaceId, onRemove, ...props }: MentionBadgeProps) {
  const icon = useMentionIcon({ skill, source }, workspaceId);
  return (
    <Chip kind={type} label={label} icon={icon} {...props}>
      {onRemove && (
        <button
          type="button"
          aria-label={`${label} を外す`}
          onClick={(event) => {
            event.stopPropagation();
            onRemove();
          }}
          className="focus-ring -mr-1 flex size-4 items-center justify-center rounded-sm hover:bg-foreground/10"
        >
          <X className="size-3" />
        </button>
      )}
    </Chip>
  );
}

interface ActiveMentionBadgesProps {
  mentions: readonly ParsedMention[];
  workspaceId?: string;
  onRemove?(id: string, type: MentionItemType): void;
  className?: string;
}

export function ActiveMentionBadges({ mentions, workspaceId, onRemove, className }: ActiveMentionBadgesProps) {
  if (mentions.length === 0) return null;
  return (
    <div className={cn('flex flex-wrap gap-1', className)}>
      {mentions.map(({ id, ...mention }) => (
        <MentionBadge
          key={`${mention.type} ${id}`}
          {...mention}
          workspaceId={workspaceId}
          onRemove={onRemove && (() => onRemove(id, mention.type))}
        />
      ))}
    </div>
  );
}
