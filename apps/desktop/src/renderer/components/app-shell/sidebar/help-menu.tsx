/*
 * Draws a help button whose menu opens the documentation, either at one topic or, with the last
 * item, without a topic. The items for topics come from a constant table, and each passes its
 * feature name to openDocs. If useHasDocs reports no documentation, the whole menu is left out.
 */
import { CheckCircle2, CircleHelp, DatabaseZap, ExternalLink, Settings, Zap } from 'lucide-react';
import { HeaderIconButton } from '@/components/ui/header-icon-button.tsx';
import {
  DropdownMenu,
  DropdownMenuTrigger,
  StyledDropdownMenuContent,
  StyledDropdownMenuItem,
  StyledDropdownMenuSeparator,
} from '@/components/ui/styled-dropdown.tsx';
import { useHasDocs } from '@/hooks/use-services.ts';
import { openDocs } from '@/lib/doc-links.ts';

/**
 * `as const` keeps each feature as a literal type instead of a plain string, so the compiler can
 * check it against what openDocs accepts. The menu keeps this order.
 */
const TOPICS = [
  { feature: 'sources', title: 'ソース', Icon: DatabaseZap },
  { feature: 'skills', title: 'スキル', Icon: Zap },
  { feature: 'statuses', title: 'ステータス', Icon: CheckCircle2 },
  { feature: 'permissions', title: '権限', Icon: Settings },
] as const;

export function HelpMenu() {
  const hasDocs = useHasDocs();
  // Returns null instead of a disabled button, so the caller needs no check of its own.
  if (!hasDocs) return null;
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <HeaderIconButton icon={<CircleHelp className="size-4" />} tooltip="ヘルプとドキュメント" />
      </DropdownMenuTrigger>
      <StyledDropdownMenuContent side="top" align="end" sideOffset={8}>
        {TOPICS.map(({ feature, title, Icon }) => (
          <StyledDropdownMenuItem key={feature} onClick={() => openDocs(feature)}>
            <Icon />
            <span className="flex-1">{title}</span>
            <ExternalLink className="opacity-40" />
          </StyledDropdownMenuItem>
        ))}
        <StyledDropdownMenuSeparator />
        <StyledDropdownMenuItem onClick={() => openDocs()}>
          <ExternalLink />
          すべてのドキュメント
        </StyledDropdownMenuItem>
      </StyledDropdownMenuContent>
    </DropdownMenu>
  );
}
