/*
 * Turns an agent definition into an editable draft, shows the draft as a form and turns edits back
 * into an update. `toDraft` fills in the missing texts so that the inputs have a string to show,
 * and `toUpdates` reverses this by sending an emptied text as null. In between, the form keeps no
 * state: an edit goes up through `onChange` as a partial draft, and the parent must merge it and
 * pass the new draft down. The list of skills comes from a resource shared at module level, not
 * from the draft.
 */
import type { AgentDefinition, LoadedSkill, UpdateAgentOptions } from '@zorva-agent/core';
import { useAtomValue } from 'jotai';
import { createResource } from '@/atoms/resource.ts';
import { withMember } from '@/atoms/stored.ts';
import { SkillAvatar } from '@/components/entities/skill-avatar.tsx';
import { Button } from '@/components/ui/button.tsx';
import { Input } from '@/components/ui/input.tsx';
import { Textarea } from '@/components/ui/textarea.tsx';
import {
  Card,
  CheckRow,
  Choice,
  DEFAULT_ICON,
  Field,
  Note,
  PERMISSION_MODES,
  PowerMark,
  Rows,
  Section,
  Slug,
} from './parts.tsx';
import { ScheduleList } from './schedule-list.tsx';

/** The fields of an agent that the form edits. A text that the agent does not have becomes an empty string. */
export type AgentDraft = ReturnType<typeof toDraft>;

/**
 * The three lists are the agent's own arrays, not copies, so an edit has to build a new array
 * instead of changing one in place.
 */
export function toDraft(agent: AgentDefinition) {
  // These defaults replace undefined but not null.
  const { name, icon = '', systemPrompt = '', permissionMode, model = '', isActive } = agent;
  const { skillSlugs, enabledSourceSlugs, schedules } = agent;
  return { name, icon, systemPrompt, permissionMode, model, isActive, skillSlugs, enabledSourceSlugs, schedules };
}

/** Creates the update for an agent. An empty text removes the field, but an empty name is ignored. */
export function toUpdates(changes: Partial<AgentDraft>): UpdateAgentOptions {
  // The copy keeps the caller's object unchanged by the assignments and the `delete` below.
  const updates: UpdateAgentOptions = { ...changes };
  // Only an exact empty string becomes null. A field that is absent from `changes` stays absent,
  // so `{ icon: '', model: 'm' }` gives `{ icon: null, model: 'm' }` and leaves the prompt alone.
  for (const field of ['icon', 'systemPrompt', 'model'] as const) if (changes[field] === '') updates[field] = null;
  // A name of nothing but spaces is dropped too. If `changes` has no name, the deletion has no
  // effect.
  if (!changes.name?.trim()) delete updates.name;
  return updates;
}

/**
 * The skills that an agent can use. The skills of the selected session's project are not included, because the agent's
 * own sessions do not have them.
 */
const workspaceSkills = createResource<LoadedSkill[]>({
  name: 'skills for agents',
  initial: [],
  load: (id) => window.appBridge.getSkills(id),
  subscribe: (reload) => window.appBridge.onSkillsChanged(reload),
});

export function AgentForm({ draft, onChange }: { draft: AgentDraft; onChange: (change: Partial<AgentDraft>) => void }) {
  // Gives a text input its value and its handler. Typing "B" into the empty name field calls
  // `onChange({ name: 'B' })`.
  const text = (field: 'name' | 'icon' | 'systemPrompt' | 'model') => ({
    value: draft[field],
    // TypeScript does not check a computed key of a union type closely here, so the union in the
    // type of `field` is what keeps lists and booleans out.
    onChange: ({ target }: { target: { value: string } }) => onChange({ [field]: target.value }),
  });
  return (
    <>
      <Section title="基本情報">
        <Card className="flex flex-wrap gap-4">
          <Field label="名前" className="grow basis-48">
            <Input {...text('name')} />
          </Field>
          <Field label="アイコン（絵文字）">
            <Input className="w-28" placeholder={DEFAULT_ICON} {...text('icon')} />
          </Field>
          <Field label="有効">
            <Button
              variant="outline"
              aria-pressed={draft.isActive}
              onClick={() => onChange({ isActive: !draft.isActive })}
            >
              <PowerMark isActive={draft.isActive} />
              {draft.isActive ? '有効' : '無効'}
            </Button>
          </Field>
        </Card>
      </Section>
      <Section title="システムプロンプト">
        <Textarea
          aria-label="システムプロンプト"
          rows={6}
          placeholder="エージェント固有の指示..."
          className="field-sizing-fixed resize-y rounded-xl px-4 py-3 font-mono"
          {...text('systemPrompt')}
        />
      </Section>
      <Section title="権限とモデル">
        <Card className="grid gap-4 @lg:grid-cols-2">
          <Choice
            label="権限モード"
            value={draft.permissionMode}
            options={PERMISSION_MODES}
            onChange={(permissionMode) => onChange({ permissionMode })}
          />
          <Field label="モデル上書き">
            <Input placeholder="（ワークスペース既定を使用）" spellCheck={false} {...text('model')} />
          </Field>
        </Card>
      </Section>
      <Section title="割り当てスキル">
        <SkillList assigned={draft.skillSlugs} onChange={(skillSlugs) => onChange({ skillSlugs })} />
      </Section>
      <Section title="スケジュール">
        <ScheduleList schedules={draft.schedules} onChange={(schedules) => onChange({ schedules })} />
      </Section>
    </>
  );
}

/**
 * Offers the workspace's skills with those in `assigned` checked. Clearing the last checkbox does
 * not take all skills away: as the note says, an empty assignment means every skill. The number in
 * the note is the length of `assigned`, so it also counts a slug that has no row here.
 */
function SkillList({ assigned, onChange }: { assigned: string[]; onChange: (slugs: string[]) => void }) {
  const skills = useAtomValue(workspaceSkills.valueAtom);
  return (
    <>
      {skills.length === 0 ? (
        <Card className="text-sm text-muted-foreground">ワークスペースに利用可能なスキルがありません</Card>
      ) : (
        <Rows>
          {skills.map((skill) => (
            <CheckRow
              key={skill.slug}
              checked={assigned.includes(skill.slug)}
              onChange={({ target }) => onChange(withMember(assigned, skill.slug, target.checked))}
            >
              <span aria-hidden className="flex">
                <SkillAvatar skill={skill} />
              </span>
              <span className="grow truncate">{skill.metadata.name}</span>
              <Slug className="max-w-1/3 shrink-0">{skill.slug}</Slug>
            </CheckRow>
          ))}
        </Rows>
      )}
      <Note className="px-1">
        {assigned.length === 0
          ? 'スキル未選択: ワークスペース内のすべてのスキルを利用できます。'
          : `${assigned.length}件のスキルを割り当て中。エージェントはこれらのみ利用できます。`}
      </Note>
    </>
  );
}
