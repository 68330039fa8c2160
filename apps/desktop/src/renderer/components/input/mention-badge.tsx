import type { MentionItemType } from '@zorva-agent/shared/mentions';
import { Chip } from '@zorva-agent/ui/ui/chip.tsx';
import type { LoadedSkill, LoadedSource } from '../../../shared/types.ts';
import { useMentionIcon } from './use-mention-icon.ts';

interface MentionBadgeProps {
  type: MentionItemType;
  label: string;
  skill?: LoadedSkill;
  source?: LoadedSource;
  workspaceId?: string;
  title?: string;
  className?: string;
}

export function MentionBadge({ type, skill, source, workspaceId, ...props }: MentionBadgeProps) {
  return <Chip kind={type} icon={useMentionIcon({ skill, source }, workspaceId)} {...props} />;
}
