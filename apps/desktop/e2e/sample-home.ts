import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { LlmConnection, StoredSession, Workspace } from '@zorva-agent/core';
import { startFakeProvider } from '@zorva-agent/fake-provider';
import { saveSession } from '@zorva-agent/shared/sessions';
import { codex, copilot } from '../src/main/sessions/backends/test-backends.ts';
import { configDir, emptyHome, RunningApplication, type StartOptions } from './running-application.ts';
import { PROJECT_FILES, sampleSessions, WORKSPACE_FILES } from './sample-content.ts';

/**
 * A home folder with the data of a person who has used the application for a week. Screenshots, tests and benchmarks
 * use it.
 */
export interface SampleHome {
  home: string;
  /** This workspace contains the sessions, a source and a skill. */
  workspace: Workspace;
  /** This workspace is empty. */
  otherWorkspace: Workspace;
  /** The working folder of the sample sessions. */
  project: string;
  /** Writes a file in the first workspace's folder. An object is written as JSON. */
  write(path: string, content: string | object): void;
  /** Stores a session in the first workspace. The application lists it after its next start. */
  addSession(session: Partial<StoredSession> & { id: string }): Promise<void>;
}

export interface SampleOptions extends StartOptions {
  /** If false, the workspace has no sessions. */
  withSessions?: boolean;
  /** Called before the application starts. */
  prepare?(sample: SampleHome): unknown;
}

/** Starts the application with the sample data, and with the fake provider as its model. */
export async function startSample({ withSessions, prepare, ...options }: SampleOptions = {}) {
  const provider = await startFakeProvider();
  const sample = await furnishHome(provider.url, { withSessions });
  await prepare?.(sample);
  const running = {
    ...sample,
    provider,
    application: await RunningApplication.start(sample.home, options),
    /** Quits the application if it is running, and starts it again with the same home folder. */
    async restart(startOptions: StartOptions = options) {
      await running.application.quit();
      running.application = await RunningApplication.start(sample.home, startOptions);
    },
    async stop() {
      await running.application.stop();
      await provider.close();
    },
  };
  return running;
}

export type RunningSample = Awaited<ReturnType<typeof startSample>>;

export async function furnishHome(providerUrl: string, { withSessions = true } = {}): Promise<SampleHome> {
  const home = emptyHome();
  const workspace = makeWorkspace(home, 'sample', 'サンプル');
  const otherWorkspace = makeWorkspace(home, 'private', 'プライベート');
  const project = join(home, 'projects', 'shop');
  const connection: LlmConnection = {
    slug: 'fake',
    name: 'Fake provider',
    providerType: 'anthropic_compat',
    authType: 'api_key_with_endpoint',
    baseUrl: providerUrl,
    models: ['claude-sonnet-4-5', 'claude-haiku-4-5'],
    defaultModel: 'claude-sonnet-4-5',
    createdAt: 1,
  };
  writeFile(join(configDir(home), 'config.json'), {
    workspaces: [workspace, otherWorkspace],
    activeWorkspaceId: workspace.id,
    activeSessionId: null,
    llmConnections: [connection],
    defaultLlmConnection: connection.slug,
  });
  const sample: SampleHome = {
    home,
    workspace,
    otherWorkspace,
    project,
    write: (path, content) => writeFile(join(workspace.rootPath, path), content),
    addSession: (session) =>
      saveSession({
        workspaceRootPath: workspace.rootPath,
        createdAt: Date.now(),
        permissionMode: 'ask',
        messages: [],
        ...session,
      }),
  };
  for (const [path, content] of Object.entries(PROJECT_FILES)) writeFile(join(project, path), content);
  for (const [path, content] of Object.entries(WORKSPACE_FILES)) sample.write(path, content);
  if (withSessions) await Promise.all(sampleSessions(project).map(sample.addSession));
  return sample;
}

/**
 * Adds the connections "codex" and "copilot" to the fake provider. The application can use them after
 * `setupLlmConnection` has stored a key. Call this before it starts, because it inherits Copilot's address.
 */
export function addOtherRuntimes(home: string): void {
  const file = join(configDir(home), 'config.json');
  const config = JSON.parse(readFileSync(file, 'utf8'));
  const [{ baseUrl }] = config.llmConnections;
  for (const [slug, { connect, models }] of Object.entries({ codex, copilot })) {
    const fields = { slug, name: slug, models, defaultModel: models[0], createdAt: 1 };
    config.llmConnections.push({ ...fields, ...connect(baseUrl) });
  }
  writeFile(file, config);
}

function makeWorkspace(home: string, id: string, name: string): Workspace {
  const rootPath = join(home, '.zorva-agent', 'workspaces', id);
  const defaults = { permissionMode: 'ask', cyclablePermissionModes: ['safe', 'ask', 'allow-all'] };
  writeFile(join(rootPath, 'config.json'), { id: `ws_${id}`, name, slug: id, defaults, createdAt: 1, updatedAt: 1 });
  for (const folder of ['sessions', 'sources', 'skills']) mkdirSync(join(rootPath, folder));
  return { id, name, rootPath, createdAt: 1 };
}

function writeFile(file: string, content: string | object): void {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content, null, 2));
}
