/*
 * Draws a mention as a chip with an icon, and a list of mentions as a row of such chips. The row
 * takes the id out of each mention and binds it, with the type, into a callback without arguments,
 * so a chip never handles an id. If the caller passes no callback, the chips have no remove
 * button.
 */
import type { MentionItemType } from '@zorva-agent/shared/mentions';
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { IconButton } from '@zorva-agent/ui/ui/buttons.tsx';
import { Chip } from '@zorva-agent/ui/ui/chip.tsx';
import { X } from 'lucide-react';
import type { LoadedSkill, LoadedSource } from '../../../shared/types.ts';
import { useMentionIcon } from './use-mention-icon.ts';

export interface ParsedMention {
  /**
   * Unique only together with `type`: a skill and a source can both be "notes". Keys and
   * `onRemove` therefore use both.
   */
  id: string;
  type: MentionItemType;
  label: string;
  skill?: LoadedSkill;
  source?: LoadedSource;
}

interface MentionBadgeProps extends Omit<ParsedMention, 'id'> {
  workspaceId?: string;
  title?: string;
  className?: string;
  onRemove?: () => void;
}

interface ActiveMentionBadgesProps {
  mentions: readonly ParsedMention[];
  workspaceId?: string;
  className?: string;
  onRemove?: (id: string, type: MentionItemType) => void;
}

export function MentionBadge({ type, skill, source, workspaceId, onRemove, ...props }: MentionBadgeProps) {
  return (
    <Chip kind={type} icon={useMentionIcon({ skill, source }, workspaceId)} {...props}>
      {onRemove && (
        <IconButton
          title={`${props.label} を外す`}
          className="-mr-0.5 size-[16px] rounded-[3px] [&_svg]:size-[12px]"
          onClick={(event) => {
            // Without this, removing a mention would also trigger click handlers on the elements
            // around the chip.
            event.stopPropagation();
            onRemove();
          }}
        >
          <X />
        </IconButton>
      )}
    </Chip>
  );
}

/** Shows mentions outside a text field, in a row that wraps. */
export function ActiveMentionBadges({ mentions, workspaceId, className, onRemove }: ActiveMentionBadgesProps) {
  if (mentions.length === 0) return null;
  return (
    <div className={cn('flex flex-wrap gap-y-1', className)}>
      {mentions.map(({ id, ...mention }) => (
        <MentionBadge
          key={`${mention.type}:${id}`}
          {...mention}
          workspaceId={workspaceId}
          onRemove={onRemove && (() => onRemove(id, mention.type))}
        />
      ))}
    </div>
  );
}
