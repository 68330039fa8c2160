import type { LlmConnection, LlmConnectionWithStatus } from '@zorva-agent/core';
import { useAtomValue } from 'jotai';
import { lazy, Suspense, useState } from 'react';
import { llmConnectionsAtom } from '@/atoms/connections.ts';
import { workspacesAtom } from '@/atoms/workspaces.ts';
import { SettingsAlert } from '@/components/settings/settings-alert.tsx';
import { SettingsCard, SettingsCardNote } from '@/components/settings/settings-card.tsx';
import { SettingsMenuSelectRow } from '@/components/settings/settings-menu-select.tsx';
import { SettingsSection } from '@/components/settings/settings-section.tsx';
import { Button } from '@/components/ui/button.tsx';
import { useChange, useLoaded, useSetting } from '@/hooks/use-setting.ts';
import { CREDENTIAL_ISSUE_TITLE, CREDENTIAL_ISSUES } from '@/lib/credential-issues.ts';
import { CardSection } from '../page-parts.tsx';
import {
  getConnectionOptions,
  getModelOptionsForConnection,
  sortConnections,
  THINKING_OPTIONS,
} from './connection-choices.ts';
import { changeConnection, makeDefaultConnection } from './connection-commands.ts';
import { ConnectionRow } from './connection-row.tsx';
import { WorkspaceOverrideCard } from './workspace-override-card.tsx';

const ConnectionWizard = lazy(async () => ({
  default: (await import('@/components/onboarding/connection-wizard.tsx')).ConnectionWizard,
}));

export function AiSettingsPage() {
  const connections = useAtomValue(llmConnectionsAtom);
  const workspaces = useAtomValue(workspacesAtom);
  const health = useLoaded(window.appBridge.getCredentialHealth);
  const [wizard, setWizard] = useState<{ connection?: LlmConnection }>();
  const sorted = sortConnections(connections);
  const issue = health.value?.issues[0];
  const locked = sorted.find(({ isAuthenticated }) => !isAuthenticated);

  function closeWizard() {
    setWizard(undefined);
    void health.reload();
  }

  return (
    <>
      {issue && (
        <SettingsAlert title={CREDENTIAL_ISSUE_TITLE} description={CREDENTIAL_ISSUES[issue.type]}>
          <Button variant="outline" size="sm" onClick={() => setWizard({ connection: locked ?? sorted[0] })}>
            再認証
          </Button>
        </SettingsAlert>
      )}
      {connections.length > 0 && <DefaultsSection connections={connections} />}
      {connections.length > 0 && workspaces.length > 0 && (
        <SettingsSection title="ワークスペース上書き" description="ワークスペースごとに既定設定を上書きします。">
          {workspaces.map((workspace) => (
            <WorkspaceOverrideCard key={workspace.id} workspace={workspace} llmConnections={connections} />
          ))}
        </SettingsSection>
      )}
      <SettingsSection title="接続" description="AI接続を管理します（社内標準: Claude / Codex）。">
        <SettingsCard>
          {sorted.map((connection) => (
            <ConnectionRow
              key={connection.slug}
              connection={connection}
              onReauthenticate={() => setWizard({ connection })}
            />
          ))}
          {sorted.length === 0 && (
            <SettingsCardNote>接続がありません。接続を追加して開始してください。</SettingsCardNote>
          )}
        </SettingsCard>
        <Button variant="outline" size="sm" className="self-start" onClick={() => setWizard({})}>
          + 接続を追加
        </Button>
      </SettingsSection>
      <Suspense>{wizard && <ConnectionWizard {...wizard} onClose={closeWizard} onFinish={closeWizard} />}</Suspense>
    </>
  );
}

function DefaultsSection({ connections }: { connections: LlmConnectionWithStatus[] }) {
  const { appBridge } = window;
  const slug = useChange(connections.find(({ isDefault }) => isDefault)?.slug ?? '', makeDefaultConnection);
  const connection = connections.find((candidate) => candidate.slug === slug.value);
  const model = useChange(connection?.defaultModel ?? '', (defaultModel) =>
    changeConnection(slug.value, { defaultModel }),
  );
  const thinking = useSetting(appBridge.getDefaultThinkingLevel, appBridge.setDefaultThinkingLevel);
  return (
    <CardSection title="既定設定" description="ワークスペース上書きがない新規チャットの設定です。">
      <SettingsMenuSelectRow
        label="接続"
        description="新規チャットで使うAPI接続"
        options={getConnectionOptions(connections)}
        value={slug.value}
        onValueChange={slug.set}
      />
      <SettingsMenuSelectRow
        label="モデル"
        description="新規チャットで使うAIモデル"
        options={getModelOptionsForConnection(connection)}
        value={model.value}
        onValueChange={model.set}
      />
      <SettingsMenuSelectRow
        label="思考レベル"
        description="新規チャットの推論深度"
        options={THINKING_OPTIONS}
        value={thinking.value ?? ''}
        onValueChange={thinking.set}
      />
    </CardSection>
  );
}
