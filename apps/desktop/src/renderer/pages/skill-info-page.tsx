/*
 * Shows one skill: its name and description, its metadata, how permission modes treat the tools it
 * names, and its instructions. The page looks the skill up by slug in the workspace's list and
 * hands the loading and error state to the page frame. The details are drawn only once the skill
 * is found, so they can rely on having one.
 */
import type { LoadedSkill } from '@zorva-agent/core';
import { PERMISSION_MODE_CONFIG } from '@zorva-agent/shared/permissions/modes';
import { Minus, X } from 'lucide-react';
import { workspaceData } from '@/atoms/workspace-data.ts';
import { SkillAvatar } from '@/components/entities/skill-avatar.tsx';
import { SkillMenu } from '@/components/entities/skill-menu.tsx';
import { Info_Markdown } from '@/components/info/info-markdown.tsx';
import { Info_Page } from '@/components/info/info-page.tsx';
import { Info_Section } from '@/components/info/info-section.tsx';
import { Info_Table } from '@/components/info/info-table.tsx';
import { platformActions } from '@/hooks/useLinkInterceptor.ts';
import { EditAction } from './edit-action.tsx';
import { useListed } from './info/use-listed.ts';

// How each permission mode treats the tools that a skill names. A tool is not allowed just because a skill names it.
const MODE_EFFECTS = [
  { mode: 'safe', Icon: X, color: 'text-destructive', text: 'ブロック: 書き込み系ツールは常に禁止' },
  { mode: 'ask', Icon: Minus, color: 'text-muted-foreground', text: '影響なし: 変更の前には通常どおり確認' },
  { mode: 'allow-all', Icon: Minus, color: 'text-muted-foreground', text: '影響なし: すべてのツールが既に自動承認' },
] as const;

export function SkillInfoPage({ skillSlug }: { skillSlug: string }) {
  const { entry: skill, ...state } = useListed(
    workspaceData.skills,
    ({ slug }) => slug === skillSlug,
    'Skill not found',
  );
  // Uses the slug until the skill is found, so the header has a title while the list loads or when
  // no skill matches.
  const title = skill?.metadata.name ?? skillSlug;
  const texts = { deleted: `Deleted skill: ${title}`, failed: 'Failed to delete skill' };
  // The key is the skill's path, so moving to another skill mounts a new page and keeps no state
  // from the previous one.
  return (
    <Info_Page key={skill?.path} {...state}>
      <Info_Page.Header title={title} titleMenu={skill && <SkillMenu skill={skill} texts={texts} />} />
      {skill && <SkillDetails skill={skill} />}
    </Info_Page>
  );
}

function SkillDetails({ skill }: { skill: LoadedSkill }) {
  // `path` is the skill's folder. The link adds `/SKILL.md` to reach the file itself, while the
  // edit actions and the Markdown view take the folder.
  const { slug, path, content, metadata } = skill;
  // The section on modes appears only when the skill names at least one tool. The `!!` matters
  // there, because React would print the 0 of an empty list. Instructions that are only white
  // space give way to a placeholder.
  return (
    <Info_Page.Content>
      <Info_Page.Hero
        avatar={<SkillAvatar skill={skill} fluid />}
        title={metadata.name}
        tagline={metadata.description}
      />
      <Info_Section title="メタデータ" actions={<EditAction editKey="skill-metadata" location={path} />}>
        <Info_Table>
          <Info_Table.Row label="スラッグ" value={slug} />
          <Info_Table.Row label="名前" value={metadata.name} />
          <Info_Table.Row label="説明" value={metadata.description} />
          <Info_Table.Row label="場所">
            <Info_Table.Link title={path} onClick={() => platformActions.onRevealInFinder(`${path}/SKILL.md`)}>
              {formatPath(path)}
            </Info_Table.Link>
          </Info_Table.Row>
        </Info_Table>
      </Info_Section>
      {!!metadata.alwaysAllow?.length && <ModeEffects />}
      <Info_Section title="手順・説明" actions={<EditAction editKey="skill-instructions" location={path} />}>
        <Info_Markdown folder={path} maxHeight={540} fullscreen>
          {content.trim() ? content : '*説明がありません。*'}
        </Info_Markdown>
      </Info_Section>
    </Info_Page.Content>
  );
}

/**
 * The rows are the same for every skill, because the effect depends on the mode and not on the
 * tools named.
 */
function ModeEffects() {
  return (
    <Info_Section title="権限モード">
      <p className="border-b border-border/60 px-4 py-2.5 text-sm text-muted-foreground">
        「常に許可するツール」と権限モードの関係:
      </p>
      <Info_Table>
        {MODE_EFFECTS.map(({ mode, Icon, color, text }) => (
          <Info_Table.Row key={mode} label={PERMISSION_MODE_CONFIG[mode].displayName}>
            <span className="flex gap-2">
              <Icon className={`h-lh w-3.5 shrink-0 ${color}`} />
              {text}
            </span>
          </Info_Table.Row>
        ))}
      </Info_Table>
    </Info_Section>
  );
}

/**
 * Shortens a path to the part from `skills/` on. In `/home/me/skills/review` the match is at 8, so
 * the slice starts at 9 and gives `skills/review`. Without a match, -1 + 1 is 0 and the whole path
 * remains.
 */
function formatPath(path: string): string {
  return path.slice(path.indexOf('/skills/') + 1);
}
