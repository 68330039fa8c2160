/*
 * Lists the skills of the workspace, each with an avatar, a menu and its description, or explains
 * what skills are if there are none. Selection works through the route: a click navigates to the
 * skill's slug, and the slug of the open skill arrives as a prop.
 */
import { useAtomValue } from 'jotai';
import { Zap } from 'lucide-react';
import { skillsAtom, workspaceData } from '@/atoms/workspace-data.ts';
import { SkillAvatar } from '@/components/entities/skill-avatar.tsx';
import { SkillMenu } from '@/components/entities/skill-menu.tsx';
import { EmptyList } from '@/components/ui/empty.tsx';
import { ListRow, ListRowTitle } from '@/components/ui/list-row.tsx';
import { ScrollArea } from '@/components/ui/scroll-area.tsx';
import { navigate, routes } from '@/lib/navigate.ts';
import { LearnOrAdd } from './learn-or-add.tsx';

export function SkillsListPanel({ selectedSkillSlug }: { selectedSkillSlug?: string }) {
  const skills = useAtomValue(skillsAtom);
  // Renders nothing until the skills are loaded, so that an array that is still empty is not taken
  // for a workspace without skills.
  if (!useAtomValue(workspaceData.skills.isLoadedAtom)) return null;
  if (skills.length === 0) {
    return (
      <EmptyList
        icon={<Zap />}
        title="スキルが設定されていません"
        description="スキルはエージェントに専門的な振る舞いを教える再利用可能な指示です。"
      >
        <LearnOrAdd topic="skills" editKey="add-skill" addLabel="スキルを追加" />
      </EmptyList>
    );
  }
  // The slug serves as key, selection and route, so it must be unique among the skills. The name
  // and description are only displayed.
  return (
    <ScrollArea className="min-h-0 flex-1">
      {skills.map((skill, index) => (
        <ListRow
          key={skill.slug}
          avatar={<SkillAvatar skill={skill} size="sm" />}
          isFirst={index === 0}
          isSelected={skill.slug === selectedSkillSlug}
          menu={<SkillMenu skill={skill} />}
          buttonProps={{ onClick: () => navigate(routes.view.skills(skill.slug)) }}
        >
          <ListRowTitle>{skill.metadata.name}</ListRowTitle>
          <span className="w-full truncate text-xs text-muted-foreground">{skill.metadata.description}</span>
        </ListRow>
      ))}
    </ScrollArea>
  );
}
