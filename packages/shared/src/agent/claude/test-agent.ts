import { mkdirSync, mkdtempSync, readdirSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { AgentEvent, SessionPersistentFields } from '@zorva-agent/core';
import { startFakeProvider, type FakeProvider } from '@zorva-agent/fake-provider';
import * as z from 'zod';
import { addLlmConnection, ensureConfigDir, saveConfig } from '../../config/index.ts';
import { getCredentialManager } from '../../credentials/index.ts';
import { getSessionPath } from '../../sessions/index.ts';
import type { AgentEventStream, BackendConfig } from '../backend/types.ts';
import { setInterceptorPath } from '../core/claude-options.ts';
import { ClaudeAgent } from './index.ts';

// Agents for tests. They use the real runtime with the fake provider as their model.

const fileFrom = (path: string) => fileURLToPath(new URL(path, import.meta.url));

/** Creates a configuration in the home folder, with a connection named "fake". */
export async function prepareFakeModel(apiKey = 'key-of-fake'): Promise<FakeProvider> {
  setInterceptorPath(fileFrom('../interceptor/preload.ts'));
  ensureConfigDir();
  saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null });
  const provider = await startFakeProvider({ apiKey });
  await addConnection('fake', provider.url, apiKey);
  return provider;
}

export async function addConnection(slug: string, baseUrl: string, apiKey: string): Promise<void> {
  const kind = { providerType: 'anthropic_compat', authType: 'api_key_with_endpoint' } as const;
  addLlmConnection({ slug, name: slug, ...kind, baseUrl, createdAt: 1 });
  await getCredentialManager().setLlmApiKey(slug, apiKey);
}

let sessionCount = 0;

export interface TestAgent {
  agent: ClaudeAgent;
  /** The session's folder. The runtime works there. */
  folder: string;
  session: SessionPersistentFields;
}

/** Creates an agent in a new workspace. It may do everything, unless `fields` sets another mode. */
export function createTestAgent(
  fields: Partial<SessionPersistentFields> = {},
  config: Partial<BackendConfig> = {},
): TestAgent {
  const rootPath = fields.workspaceRootPath ?? mkdtempSync(join(homedir(), 'workspace-'));
  const session: SessionPersistentFields = {
    id: `session-${++sessionCount}`,
    workspaceRootPath: rootPath,
    createdAt: 1,
    permissionMode: 'allow-all',
    ...fields,
  };
  const folder = getSessionPath(rootPath, session.id);
  mkdirSync(folder, { recursive: true });
  const agent = new ClaudeAgent({
    provider: 'anthropic',
    workspace: { id: 'w', name: 'W', rootPath, createdAt: 1 },
    session,
    connectionSlug: 'fake',
    miniModel: 'claude-haiku-4-5',
    ...config,
  });
  return { agent, folder, session };
}

export async function readTurn(stream: AgentEventStream, onEvent?: (event: AgentEvent) => void): Promise<AgentEvent[]> {
  const events: AgentEvent[] = [];
  for await (const event of stream) {
    events.push(event);
    onEvent?.(event);
  }
  return events;
}

/** Returns the command lines of the session's running processes. */
export function findProcessesOf(folder: string): string[] {
  return readdirSync('/proc').flatMap((pid) => {
    try {
      const environment = readFileSync(`/proc/${Number(pid)}/environ`, 'utf8').split('\0');
      return environment.includes(`ZORVA_SESSION_DIR=${folder}`) ? [readFileSync(`/proc/${pid}/cmdline`, 'utf8')] : [];
    } catch {
      return []; // the process has ended, or the entry is no process
    }
  });
}

/**
 * Returns the conversation that the model has received with the given message. Contains only the last text of each
 * message.
 */
export function historyAt(provider: FakeProvider, userText: string): string[] {
  const request = provider.requests.findLast(({ turn }) => turn?.userText.includes(userText));
  const block = z.object({ text: z.string().optional(), type: z.string() });
  const { messages } = z.object({ messages: z.array(z.object({ content: z.array(block) })) }).parse(request?.body);
  return messages.map(({ content }) => content.at(-1)?.text ?? `(${content.at(-1)?.type})`);
}
