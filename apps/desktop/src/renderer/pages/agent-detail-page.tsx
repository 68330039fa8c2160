/*
 * Loads one agent by its slug and lets the user edit or delete it. `AgentDetailPage` picks the
 * loader instance, `AgentLoader` fetches the agent and follows changes to it, and `AgentEditor`
 * lays unsaved edits over the stored values. Edits are kept in an atom outside the components, so
 * they survive when the page is left. After a save, the loader's `reload` brings in the stored
 * agent again.
 */
import type { AgentDefinition } from '@zorva-agent/core';
import { atomFamily } from 'jotai-family';
import { Bot } from 'lucide-react';
import { useState } from 'react';
import { createEditsAtom, dropEdits } from '@/atoms/edits.ts';
import { createResource, useResource } from '@/atoms/resource.ts';
import { windowWorkspaceIdAtom } from '@/atoms/sessions.ts';
import { store } from '@/atoms/store.ts';
import { whenAgentsChange } from '@/atoms/workspace-data.ts';
import { type AgentDraft, AgentForm, toDraft, toUpdates } from '@/components/agents/agent-form.tsx';
import { DEFAULT_ICON, PageBody, Slug } from '@/components/agents/parts.tsx';
import { Button } from '@/components/ui/button.tsx';
import { confirm } from '@/components/ui/confirm.tsx';
import { Empty, EmptyMedia, EmptyTitle } from '@/components/ui/empty.tsx';
import { PanelHeader } from '@/components/ui/panel-header.tsx';
import { PanelNote } from '@/components/ui/panel.tsx';
import { useEditedFields } from '@/hooks/use-edited-fields.ts';
import { reportFailure } from '@/lib/failure.ts';
import { navigate, routes } from '@/lib/navigate.ts';

/** The key contains the workspace and the slug, because an agent that was copied by hand can have the same id. */
const editsAtomFamily = atomFamily((_key: string) => createEditsAtom<AgentDraft>());

export function AgentDetailPage({ agentSlug, workspaceId }: { agentSlug: string; workspaceId: string }) {
  // The key makes React create a new `AgentLoader` for each agent. So data of the previous agent that arrives late is
  // never shown on the page of the next one.
  return <AgentLoader key={`${workspaceId}/${agentSlug}`} slug={agentSlug} workspaceId={workspaceId} />;
}

function AgentLoader({ slug, workspaceId }: { slug: string; workspaceId: string }) {
  // The initializer runs once per mount, so re-rendering keeps the same resource. The slug it
  // captures cannot go stale, because the key in `AgentDetailPage` forces a new mount.
  const [resource] = useState(() =>
    createResource<AgentDefinition | null>({
      name: `agent ${slug}`,
      initial: null,
      load: () => window.appBridge.getAgent(slug),
      subscribe: whenAgentsChange,
    }),
  );
  const { value: agent, loading, reload } = useResource(resource);

  // Must be checked before `agent`. The initial value is null, so the page would otherwise say
  // "Agent not found" while the first load is still running.
  if (loading) return <PanelNote>Loading agent...</PanelNote>;
  if (agent) return <AgentEditor agent={agent} workspaceId={workspaceId} reload={reload} />;
  return (
    <Empty>
      <EmptyMedia variant="icon">
        <Bot />
      </EmptyMedia>
      <EmptyTitle>Agent not found: {slug}</EmptyTitle>
    </Empty>
  );
}

interface AgentEditorProps {
  agent: AgentDefinition;
  workspaceId: string;
  reload: () => Promise<void>;
}

function AgentEditor({ agent, workspaceId, reload }: AgentEditorProps) {
  const { slug } = agent;
  const stored = toDraft(agent);
  // With the id in the key, an agent that is created again under the same slug with a new id does
  // not pick up edits meant for the earlier one.
  const editsAtom = editsAtomFamily(`${workspaceId}/${slug}/${agent.id}`);
  const {
    form = stored,
    change,
    leave,
  } = useEditedFields({
    editsAtom,
    stored,
    async save(changes, read) {
      // A failed save is repeated later. By then, the window may show another workspace that has an agent with this slug.
      if (store.get(windowWorkspaceIdAtom) !== workspaceId) {
        // `updateAgent` gets only the slug, not the workspace. Throwing before the call keeps
        // these changes from being written to the other workspace's agent.
        throw new Error(`${slug} は別のワークスペースのエージェントです。`);
      }
      const saved = await window.appBridge.updateAgent(slug, toUpdates(changes), read);
      // A falsy result is turned into an error, so that it counts as a failed save and not as a
      // finished one.
      if (!saved) throw new Error('エージェントのファイルがないか、読み取れません。');
      // The save ends only after the reload, so the fields are not compared with the old stored
      // agent once it has completed.
      await reload();
    },
    failureTitle: 'エージェントを保存できませんでした',
  });

  // Deletes first, then drops the edits and leaves the page. If the deletion fails, the last two
  // steps are skipped, so the user stays here with the typed text intact.
  async function remove() {
    if (!(await confirm({ title: `Delete agent "${slug}"? This cannot be undone.`, isDestructive: true }))) return;
    try {
      await window.appBridge.deleteAgent(slug);
      // The atom outlives this page, so edits of a deleted agent would otherwise remain in it.
      dropEdits(editsAtom);
      navigate(routes.view.agents());
    } catch (error) {
      reportFailure('エージェントの削除に失敗しました', error);
    }
  }

  // The header reads from `form`, not from `agent`, so a new name or icon shows while it is being
  // typed. React's `onBlur` bubbles, so the wrapper around the form calls `leave` when any field
  // inside loses the focus.
  return (
    <>
      <PanelHeader
        title={form.name || slug}
        badge={
          <>
            <span aria-hidden className="order-first max-w-6 shrink-0 overflow-hidden whitespace-nowrap">
              {form.icon || DEFAULT_ICON}
            </span>
            <Slug className="shrink-10">({slug})</Slug>
          </>
        }
        actions={
          <Button variant="outline" size="sm" className="text-destructive-text" onClick={() => void remove()}>
            削除
          </Button>
        }
      />
      <PageBody>
        <div className="contents" onBlur={leave}>
          <AgentForm draft={form} onChange={change} />
        </div>
      </PageBody>
    </>
  );
}
