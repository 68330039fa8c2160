/*
 * Lists the agents in the dashboard and lets the user create, open or delete one. The parent owns
 * the list and decides whether the creation form is shown, while the typed text lives in
 * `useUnsentForm`. Creating and deleting go through the app bridge and do not touch the list here,
 * so a row appears or disappears when the parent passes new `agents`.
 */
import type { AgentSummary } from '@zorva-agent/core';
import { Bot } from 'lucide-react';
import { z } from 'zod';
import { confirm } from '@/components/ui/confirm.tsx';
import { Input } from '@/components/ui/input.tsx';
import { useUnsentForm } from '@/hooks/use-unsent-form.ts';
import { reportFailure } from '@/lib/failure.ts';
import { navigate, routes } from '@/lib/navigate.ts';
import { CreationForm, DashboardRow, NothingYet, type TabProps } from './dashboard-parts.tsx';
import { DEFAULT_ICON, notifyOfFailure, PowerMark, Rows } from './parts.tsx';

const EMPTY_FORM = { slug: '', name: '' };
const formShape = z.object({ slug: z.string(), name: z.string() });

/**
 * Cancelling hides the form without calling `clear`, unlike a successful creation.
 */
export function AgentsTab({ agents, isFormShown, onFormShownChange }: TabProps & { agents: AgentSummary[] }) {
  const { form, change, clear } = useUnsentForm('agent', formShape, EMPTY_FORM);

  async function create() {
    // With either field empty, nothing is sent and the form stays open.
    if (!form.slug || !form.name) return;
    try {
      // A run of whitespace becomes one hyphen, so "My  Agent" is sent as "my-agent". The typed
      // text itself is not changed.
      await window.appBridge.createAgent({ slug: form.slug.toLowerCase().replace(/\s+/g, '-'), name: form.name });
      // Reached only after success. If the request fails, the form stays open with its text, ready
      // for another try.
      onFormShownChange(false);
      clear();
    } catch (error) {
      notifyOfFailure(error, 'エージェントの作成に失敗しました');
    }
  }

  return (
    <>
      {isFormShown && (
        <CreationForm submitLabel="作成" onSubmit={() => void create()} onCancel={() => onFormShownChange(false)}>
          <Input
            autoFocus
            aria-label="スラッグ"
            placeholder="スラッグ（例: secretary）"
            spellCheck={false}
            value={form.slug}
            onChange={({ target }) => change({ slug: target.value })}
          />
          <Input
            aria-label="名前"
            placeholder="名前（例: 秘書エージェント）"
            value={form.name}
            onChange={({ target }) => change({ name: target.value })}
          />
        </CreationForm>
      )}
      {agents.length === 0 ? (
        <NothingYet
          icon={<Bot />}
          title="エージェントはまだありません"
          createLabel="最初のエージェントを作成"
          onCreate={() => onFormShownChange(true)}
        />
      ) : (
        <Rows>
          {agents.map((agent) => (
            <AgentRow key={agent.slug} {...agent} />
          ))}
        </Rows>
      )}
    </>
  );
}

function AgentRow({ slug, name, icon, isActive, scheduleCount, heartbeatEnabled }: AgentSummary) {
  // Conditions that do not hold leave `false` here, which is filtered out before joining. Slug "a"
  // with two schedules and no heartbeat gives "a · スケジュール 2件".
  const facts = [slug, scheduleCount > 0 && `スケジュール ${scheduleCount}件`, heartbeatEnabled && 'heartbeat有効'];

  async function remove() {
    if (!(await confirm({ title: `エージェント「${slug}」を削除しますか？`, isDestructive: true }))) return;
    // The failure is caught here because the click handler discards the promise of `remove`.
    await window.appBridge.deleteAgent(slug).catch((error) => reportFailure('エージェントの削除に失敗しました', error));
  }

  return (
    <DashboardRow
      icon={icon || DEFAULT_ICON}
      name={name}
      mark={<PowerMark isActive={isActive} role="img" aria-label={isActive ? '有効' : '無効'} />}
      lines={[facts.filter(Boolean).join(' · ')]}
      onOpen={() => navigate(routes.view.agents(slug))}
      onDelete={() => void remove()}
    />
  );
}
