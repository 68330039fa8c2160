import type { LlmConnection } from '@zorva-agent/core';
import { startFakeProvider, type FakeProvider } from '@zorva-agent/fake-provider';
import { addLlmConnection, ensureConfigDir, saveConfig } from '@zorva-agent/shared/config';
import { getCredentialManager } from '@zorva-agent/shared/credentials';
import type { ManagedSession } from '../session/managed-session.ts';
import { RunningTurn } from '../session/running-turn.ts';
import { TestWorkspace } from '../session/test-session.ts';
import { SessionAgents } from './agents.ts';

// For tests with the real agent runtime and the fake model provider.

export function prepareConfig(): void {
  ensureConfigDir();
  saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null });
}

export function addConnection(slug: string, fields: Partial<LlmConnection>): void {
  const kind = { providerType: 'anthropic_compat', authType: 'api_key_with_endpoint' } as const;
  addLlmConnection({ slug, name: slug, ...kind, createdAt: 1, ...fields });
}

/** Adds a connection with its own fake provider, which accepts only the key of this connection. */
export async function startModel(slug: string): Promise<FakeProvider> {
  const apiKey = `key-of-${slug}`;
  const provider = await startFakeProvider({ apiKey });
  addConnection(slug, { baseUrl: provider.url });
  await getCredentialManager().setLlmApiKey(slug, apiKey);
  return provider;
}

export class AgentWorkspace extends TestWorkspace {
  readonly agents = new SessionAgents();

  /** Sends a message to the agent and waits for the answer. Neither is added to the conversation. */
  async send(session: ManagedSession, text: string): Promise<void> {
    const turn = new RunningTurn(session.id, { messageId: '', text });
    session.turn = turn;
    const agent = await this.agents.getOrCreateAgent(session);
    turn.agent = agent;
    for await (const event of agent.chat(text)) if (event.type === 'complete') break;
    session.turn = null;
    turn.dispose();
  }

  dispose(): void {
    for (const { agent } of this.registry.all()) agent?.dispose();
  }
}
