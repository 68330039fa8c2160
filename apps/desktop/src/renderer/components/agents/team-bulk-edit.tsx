/*
 * Lets a user change the permission mode, model and instructions of a whole team at once and shows
 * the effect before anything is saved. Each render runs the form through planBulkChange for every
 * member with a loaded definition, and the same plans feed the preview, the count of affected
 * agents and the saving loop. What the preview lists and what is sent therefore come from one
 * calculation. Saving goes through a confirmation and then updates the agents one after another.
 */
import { useState } from 'react';
import { Button } from '@/components/ui/button.tsx';
import { confirm, notify } from '@/components/ui/confirm.tsx';
import { Input } from '@/components/ui/input.tsx';
import { Textarea } from '@/components/ui/textarea.tsx';
import { useUnsentForm } from '@/hooks/use-unsent-form.ts';
import { Card, Choice, Field, Note, notifyOfFailure, PERMISSION_MODES, Rows, Section, Slug } from './parts.tsx';
import { bulkForm, EMPTY_BULK_FORM, planBulkChange } from './team-analysis.ts';
import type { Member } from './use-team.ts';

/**
 * The extra key keep stands beside the real permission modes, so that the form can leave each
 * member's own mode alone.
 */
const MODE_CHANGES = { keep: '変更しない', ...PERMISSION_MODES };
const MODEL_MODES = { 'unset-only': '未設定のエージェントのみ', overwrite: '全員を上書き' };
const DIRECTIVE_MODES = { prepend: '先頭に追加（推奨）', append: '末尾に追加', replace: '完全に置換（注意）' };

export function TeamBulkEdit({ teamId, members }: { teamId: string; members: Member[] }) {
  // The team id is part of the key, so the unsent input of one team is kept apart from that of
  // another.
  const { form, change, clear } = useUnsentForm(`team ${teamId}`, bulkForm, EMPTY_BULK_FORM);
  const [isApplying, setIsApplying] = useState(false);
  // A member without a definition gets an undefined plan. It still has a row in the preview, with
  // a note that nothing can be applied, and the saving loop passes over it.
  const rows = members.map((member) => ({
    ...member,
    plan: member.definition && planBulkChange(member.definition, form),
  }));
  // Members whose plan is missing or lists no changes are not counted. With plans of 2, 0 and 1
  // changes and one undefined plan, the count is 2. At 0 the apply button is disabled.
  const affectedCount = rows.filter(({ plan }) => plan?.changes.length).length;

  // Works on the rows of the render in which the button was clicked, so input made while the
  // dialog is open or the loop runs does not alter these plans.
  async function apply() {
    if (!(await confirm({ title: `チーム内の ${affectedCount} エージェントに一括変更を適用しますか？` }))) return;
    setIsApplying(true);
    try {
      // The updates run in order and the first failure ends the loop. If the third of five fails,
      // the first two stay changed and the last two are not attempted.
      for (const { slug, definition, plan } of rows) {
        if (!plan || Object.keys(plan.update).length === 0) continue;
        // The current instructions go along with the update as a separate argument, taken from the
        // definition that the plan was computed from.
        const { systemPrompt = '' } = definition ?? {};
        await window.appBridge.updateAgent(slug, plan.update, { systemPrompt });
      }
      // Reached only if every update succeeded. After a failure the form keeps its input, so the
      // user can try again.
      clear();
      void notify('チーム一括変更を適用しました');
    } catch (error) {
      notifyOfFailure(error, '一括変更の適用に失敗しました');
    } finally {
      // Runs after success and failure alike; otherwise a failed update would leave the button
      // disabled.
      setIsApplying(false);
    }
  }

  return (
    <Section
      title="チーム一括変更（方針・モデル）"
      note="チーム全体の方向性をまとめて変更できます。まずはモデル・権限・方針プロンプトに対応しています。"
    >
      <Card className="flex flex-col gap-4">
        <Choice
          label="権限モード（チーム一括）"
          value={form.permissionMode}
          options={MODE_CHANGES}
          onChange={(permissionMode) => change({ permissionMode })}
        />
        <div className="grid gap-4 @lg:grid-cols-2">
          <Field label="モデル（チーム一括）">
            <Input
              placeholder="例: gpt-5-mini / claude-sonnet-4-5"
              spellCheck={false}
              value={form.model}
              onChange={({ target }) => change({ model: target.value })}
            />
          </Field>
          <Choice
            label="適用方法"
            value={form.modelMode}
            options={MODEL_MODES}
            onChange={(modelMode) => change({ modelMode })}
          />
        </div>
        <Field label="チーム方針プロンプト">
          <Textarea
            rows={5}
            placeholder="例: このチームでは、出力前に必ず根拠を箇条書きで確認し、次工程に渡す形式を JSON で統一する。"
            className="field-sizing-fixed resize-y"
            value={form.directive}
            onChange={({ target }) => change({ directive: target.value })}
          />
        </Field>
        <Choice
          label="反映方法"
          value={form.directiveMode}
          options={DIRECTIVE_MODES}
          onChange={(directiveMode) => change({ directiveMode })}
        />
        <div className="flex flex-wrap items-center gap-2">
          <Button size="sm" disabled={isApplying || affectedCount === 0} onClick={() => void apply()}>
            {isApplying ? '適用中...' : 'チームに一括適用'}
          </Button>
          <Button size="sm" variant="ghost" onClick={clear}>
            リセット
          </Button>
          <Note role="status" className="ml-auto tabular-nums">
            変更対象: {affectedCount} / {members.length}
          </Note>
        </div>
      </Card>
      <h3 className="mt-2 px-1 text-xs font-medium text-muted-foreground">適用プレビュー</h3>
      <Rows>
        {rows.map(({ id, name, slug, plan }) => (
          <li key={id} className="px-4 py-3">
            <p className="flex items-baseline gap-2 text-sm">
              <span className="truncate font-medium">{name}</span>
              <Slug>{slug}</Slug>
            </p>
            {plan ? (
              <Note className="whitespace-pre-line">{plan.changes.join('\n') || '変更なし'}</Note>
            ) : (
              <Note className="text-info-text">エージェントが見つからないため適用不可</Note>
            )}
          </li>
        ))}
      </Rows>
    </Section>
  );
}
