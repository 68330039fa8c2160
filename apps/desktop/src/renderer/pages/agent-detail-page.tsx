import type { AgentDefinition } from '@zorva-agent/core';
import { atomFamily } from 'jotai-family';
import { Bot } from 'lucide-react';
import { useState } from 'react';
import { createResource, useResource } from '@/atoms/resource.ts';
import { whenAgentsChange } from '@/atoms/workspace-data.ts';
import { type AgentDraft, AgentForm, toDraft, toUpdates } from '@/components/agents/agent-form.tsx';
import { DEFAULT_ICON, PageBody, Slug } from '@/components/agents/parts.tsx';
import { Button } from '@/components/ui/button.tsx';
import { confirm } from '@/components/ui/confirm.tsx';
import { Empty, EmptyMedia, EmptyTitle } from '@/components/ui/empty.tsx';
import { PanelHeader } from '@/components/ui/panel-header.tsx';
import { PanelNote } from '@/components/ui/panel.tsx';
import { createEditsAtom, useEditedFields } from '@/hooks/use-edited-fields.ts';
import { reportFailure } from '@/lib/failure.ts';
import { navigate, routes } from '@/lib/navigate.ts';

const editsAtomFamily = atomFamily((_agentId: string) => createEditsAtom<AgentDraft>());

export function AgentDetailPage({ agentSlug, workspaceId }: { agentSlug: string; workspaceId: string }) {
  // The key makes React create a new `AgentLoader` for each agent. So data of the previous agent that arrives late is
  // never shown on the page of the next one.
  return <AgentLoader key={`${workspaceId}/${agentSlug}`} slug={agentSlug} />;
}

function AgentLoader({ slug }: { slug: string }) {
  const [resource] = useState(() =>
    createResource<AgentDefinition | null>({
      name: `agent ${slug}`,
      initial: null,
      load: () => window.appBridge.getAgent(slug),
      subscribe: whenAgentsChange,
    }),
  );
  const { value: agent, loading, reload } = useResource(resource);

  if (loading) return <PanelNote>Loading agent...</PanelNote>;
  if (agent) return <AgentEditor agent={agent} reload={reload} />;
  return (
    <Empty>
      <EmptyMedia variant="icon">
        <Bot />
      </EmptyMedia>
      <EmptyTitle>Agent not found: {slug}</EmptyTitle>
    </Empty>
  );
}

function AgentEditor({ agent, reload }: { agent: AgentDefinition; reload: () => Promise<void> }) {
  const { slug } = agent;
  const stored = toDraft(agent);
  const {
    form = stored,
    change,
    leave,
  } = useEditedFields({
    editsAtom: editsAtomFamily(agent.id),
    stored,
    async save(changes, read) {
      const saved = await window.appBridge.updateAgent(slug, toUpdates(changes), read);
      if (!saved) throw new Error('エージェントのファイルがないか、読み取れません。');
      await reload();
    },
    failureTitle: 'エージェントを保存できませんでした',
  });

  async function remove() {
    if (!(await confirm({ title: `Delete agent "${slug}"? This cannot be undone.`, isDestructive: true }))) return;
    await window.appBridge.deleteAgent(slug).then(
      () => navigate(routes.view.agents()),
      (error) => reportFailure('エージェントの削除に失敗しました', error),
    );
  }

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
