import { mkdtempSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { StoredMessage, StoredSession } from '@zorva-agent/core';
import { BaseAgent, type AgentEventStream, type TurnRequest } from '@zorva-agent/shared/agent';
import { loadSession, saveSession, sessionPersistenceQueue } from '@zorva-agent/shared/sessions';
import { afterAll } from 'vitest';
import type { SessionEvent } from '../../../shared/session-events.ts';
import { createManagedSession, type ManagedSession } from './managed-session.ts';
import { SessionRegistry } from './session-registry.ts';

// For tests: a workspace with stored sessions, and the events that its windows receive.

// Writes all waiting saves, because one could otherwise run while the home folder is being removed.
afterAll(() => sessionPersistenceQueue.flushAll());

export const conversation: StoredMessage[] = [
  { id: 'message-1', type: 'user', content: 'Fix the build' },
  { id: 'message-2', type: 'assistant', content: 'Fixed' },
];

export class TestWorkspace {
  readonly events: SessionEvent[] = [];
  readonly registry = new SessionRegistry((_, event) => this.events.push(structuredClone(event)));
  readonly #workspace = { id: 'w', name: 'W', rootPath: mkdtempSync(join(homedir(), 'workspace-')), createdAt: 1 };

  async addSession(id: string, fields: Partial<StoredSession> = {}): Promise<ManagedSession> {
    const stored = { id, workspaceRootPath: this.#workspace.rootPath, createdAt: 1, messages: conversation, ...fields };
    await saveSession(stored);
    const { messages, ...header } = stored;
    const session = createManagedSession(this.#workspace, header, this.registry.sendToWorkspace);
    this.registry.add(session);
    return session;
  }
}

/** Reads the session's file, as the next start would. */
export function loadStored({ id, workspace }: ManagedSession): StoredSession | null {
  return loadSession(workspace.rootPath, id);
}

/** An agent that needs no model and ends each turn at once. */
export class TestAgent extends BaseAgent {
  isDisposed = false;

  constructor({ id, workspace }: ManagedSession) {
    const session = { id, workspaceRootPath: workspace.rootPath, createdAt: 1, permissionMode: 'ask' as const };
    super({ provider: 'anthropic', workspace, session }, 'some-model');
  }

  async *runTurn(_request: TurnRequest): AgentEventStream {
    yield { type: 'complete' };
  }
  forceAbort = () => {};
  abort = async () => {};
  runMiniCompletion = async (_prompt: string): Promise<string | null> => null;
  queryLlm = async (_query: { prompt: string }) => ({ text: '' });

  override dispose(): void {
    super.dispose();
    this.isDisposed = true;
  }
}
