/*
 * Builds two menus for "@", one for everything that can be mentioned and one for skills alone.
 * Both turn the query into rows that carry their content, the text to insert and a callback that
 * reports the choice. The first leaves matching and ranking to `findMentionItems`, while the
 * second filters the skills itself and keeps their order.
 */
import { isCodeFile, isImageFile } from '@zorva-agent/ui/lib/file-kinds.ts';
import { MarkedText } from '@zorva-agent/ui/ui/marked-text.tsx';
import { FileCode, FileImage, FileText, Folder } from 'lucide-react';
import { SkillAvatar } from '@/components/entities/skill-avatar.tsx';
import { SourceAvatar } from '@/components/entities/source-avatar.tsx';
import { FadingText } from '@/components/ui/fading-text.tsx';
import type { LoadedSkill } from '../../../../shared/types.ts';
import { type InlineMenu, signPattern } from './inline-menu.ts';
import { findMentionItems, MENTION_TRIGGER, type Mentionables, type MentionItem } from './mention-items.ts';
import { containsQuery } from './scoring.ts';

/** The "@" menu. It offers skills, sources, files and folders. */
export function mentionMenu(mentionables: Mentionables, onSelect: (item: MentionItem) => void): InlineMenu {
  return {
    name: 'ファイル・スキル・ソース',
    pattern: MENTION_TRIGGER,
    heading: 'ファイル・スキル・ソースを参照',
    emptyText: '候補がありません',
    className: 'w-[280px]',
    // An empty query lists skills and sources only; files and folders appear once something is
    // typed.
    rows: (query) =>
      findMentionItems(mentionables, query).map((item) => ({
        key: item.mention,
        content: item.skill || item.source ? <NamedRow {...item} /> : <FileRow {...item} />,
        insert: `${item.mention} `,
        onChoose: () => onSelect(item),
      })),
  };
}

/** An "@" menu that only offers skills. It inserts the older form "@slug". */
export function skillMentionMenu(skills: readonly LoadedSkill[], onSelect: (slug: string) => void): InlineMenu {
  return {
    name: 'スキル',
    pattern: signPattern('@', '-'),
    className: 'w-[280px]',
    // The description is shown but not searched, so a word that occurs only there finds nothing.
    rows: (query) =>
      skills
        .filter(({ slug, metadata }) => containsQuery(query, slug, metadata.name))
        .map((skill) => ({
          key: skill.slug,
          content: (
            <>
              <SkillAvatar skill={skill} size="sm" />
              <span className="min-w-0">
                <span className="block truncate font-medium">{skill.metadata.name}</span>
                <span className="block truncate text-xs text-muted-foreground">{skill.metadata.description}</span>
              </span>
            </>
          ),
          insert: `@${skill.slug} `,
          onChoose: () => onSelect(skill.slug),
        })),
  };
}

function NamedRow({ label, skill, source }: MentionItem) {
  return (
    <>
      {skill && <SkillAvatar skill={skill} size="sm" />}
      {source && <SourceAvatar source={source} size="sm" />}
      <span className="flex-1 truncate">{label}</span>
      <span className="rounded-sm bg-foreground/5 px-1.5 py-px text-[10px] text-muted-foreground">
        {skill ? 'Skill' : 'Source'}
      </span>
    </>
  );
}

function FileRow({ type, id, label }: MentionItem) {
  // The folder test comes first, so a folder called "lib.ts" does not get a file icon.
  const Icon = type === 'folder' ? Folder : isCodeFile(label) ? FileCode : isImageFile(label) ? FileImage : FileText;
  // Relies on the id ending with the label: "docs/README.md" minus "README.md" leaves "docs/". For
  // a file directly in the working directory nothing is left, and the row shows no parent.
  const parent = id.slice(0, -label.length);
  return (
    <>
      <Icon className="size-4 text-muted-foreground" strokeWidth={1.75} />
      <span className="max-w-[85%] shrink-0 truncate">
        <MarkedText text={label} />
      </span>
      {parent.length > 1 && (
        <FadingText fadeWidth={20} className="text-xs text-muted-foreground">
          {parent}
        </FadingText>
      )}
    </>
  );
}
