import type { AgentDefinition } from '@zorva-agent/core';
import { Bot } from 'lucide-react';
import { useEffect, useState } from 'react';
import { AgentForm, toDraft } from '@/components/agents/agent-form.tsx';
import { DEFAULT_ICON, notifyOfFailure, PageBody, Slug } from '@/components/agents/parts.tsx';
import { Button } from '@/components/ui/button.tsx';
import { confirm } from '@/components/ui/confirm.tsx';
import { Empty, EmptyMedia, EmptyTitle } from '@/components/ui/empty.tsx';
import { PanelHeader } from '@/components/ui/panel-header.tsx';
import { PanelNote } from '@/components/ui/panel.tsx';
import { reportFailure } from '@/lib/failure.ts';
import { navigate, routes } from '@/lib/navigate.ts';

export function AgentDetailPage({ agentSlug, workspaceId }: { agentSlug: string; workspaceId: string }) {
  // Nothing of one agent, and no late answer about it, reaches the page of the next.
  return <AgentLoader key={`${workspaceId}/${agentSlug}`} slug={agentSlug} />;
}

function AgentLoader({ slug }: { slug: string }) {
  const [agent, setAgent] = useState<AgentDefinition | null>();
  useEffect(() => {
    window.appBridge.getAgent(slug).then(setAgent, () => setAgent(null));
  }, [slug]);

  if (agent === undefined) return <PanelNote>Loading agent...</PanelNote>;
  if (agent) return <AgentEditor agent={agent} onSaved={setAgent} />;
  return (
    <Empty>
      <EmptyMedia variant="icon">
        <Bot />
      </EmptyMedia>
      <EmptyTitle>Agent not found: {slug}</EmptyTitle>
    </Empty>
  );
}

function AgentEditor({ agent, onSaved }: { agent: AgentDefinition; onSaved: (agent: AgentDefinition) => void }) {
  const { slug } = agent;
  const [draft, setDraft] = useState(() => toDraft(agent));
  const [isSaving, setIsSaving] = useState(false);
  const isDirty = JSON.stringify(draft) !== JSON.stringify(toDraft(agent));

  async function save() {
    setIsSaving(true);
    try {
      const { icon, systemPrompt, model } = draft;
      const removals = { icon: icon || null, systemPrompt: systemPrompt || null, model: model || null };
      const saved = await window.appBridge.updateAgent(slug, { ...draft, ...removals });
      if (saved) onSaved(saved);
    } catch (error) {
      notifyOfFailure(error, 'Failed to save');
    } finally {
      setIsSaving(false);
    }
  }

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
        title={draft.name || slug}
        badge={
          <>
            <span aria-hidden className="order-first max-w-6 shrink-0 overflow-hidden whitespace-nowrap">
              {draft.icon || DEFAULT_ICON}
            </span>
            <Slug className="shrink-10">({slug})</Slug>
          </>
        }
        actions={
          <>
            {isDirty && (
              <Button size="sm" disabled={isSaving} onClick={() => void save()}>
                {isSaving ? 'Saving...' : 'Save'}
              </Button>
            )}
            <Button variant="outline" size="sm" className="text-destructive-text" onClick={() => void remove()}>
              削除
            </Button>
          </>
        }
      />
      <PageBody>
        <AgentForm draft={draft} onChange={(change) => setDraft((shown) => ({ ...shown, ...change }))} />
      </PageBody>
    </>
  );
}
