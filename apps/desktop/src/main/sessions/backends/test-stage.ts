import { existsSync, mkdirSync, mkdtempSync, renameSync, rmSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { BasePermissionRequest, Message, PermissionMode } from '@zorva-agent/core';
import { startFakeProvider, type FakeProvider, type Step, type ToolCall } from '@zorva-agent/fake-provider';
import { setProviderPatience } from '@zorva-agent/shared/agent';
import { addWorkspace } from '@zorva-agent/shared/config';
import { setToolProgramFolder } from '@zorva-agent/shared/mcp';
import { ensureDefaultPermissions } from '@zorva-agent/shared/permissions';
import { getSessionPath } from '@zorva-agent/shared/sessions';
import { findProcessesWith } from '@zorva-agent/shared/utils';
import { bytesOf, filesIn, writeFile } from '@zorva-agent/shared/utils/test-folders';
import { afterAll, onTestFinished } from 'vitest';
import { bundleForNode } from '../../../../scripts/bundle.mjs';
import { TOOL_PROGRAMS } from '../../../../scripts/programs.ts';
import type { SessionEvent } from '../../../shared/session-events.ts';
import { addConnection, prepareConfig } from '../agent/test-agents.ts';
import { SessionManager } from '../session-manager.ts';
import type { TestBackend } from './test-backends.ts';

// For tests: sessions as windows use them, with a real runtime and a fake model.

export const SHORT_PATIENCE_MS = 1000;
export const KEY = 'gho_the-secret-of-the-connection';
export const SLUG = 'model';

export const inRepository = (path: string) => fileURLToPath(new URL(`../../../../../../${path}`, import.meta.url));

export interface Stage {
  backend: TestBackend;
  provider: FakeProvider;
}

/** Call this once in each test file. */
export async function prepareStage(backend: TestBackend): Promise<Stage> {
  prepareConfig();
  ensureDefaultPermissions();
  setProviderPatience(SHORT_PATIENCE_MS);
  // The runtimes' temporary files lie in the home folder, so that `filesWith` searches them too.
  process.env.TMPDIR = mkdtempSync(join(homedir(), 'tmp-'));
  // The programs of the tool servers lie inside `node_modules`, so that they find the installed packages.
  mkdirSync(inRepository('node_modules/.cache'), { recursive: true });
  const programs = mkdtempSync(inRepository('node_modules/.cache/tool-servers-'));
  for (const [name, entry] of Object.entries(TOOL_PROGRAMS)) {
    await bundleForNode(inRepository(entry), join(programs, `${name}.js`));
  }
  writeFile(join(programs, 'package.json'), { type: 'module' });
  setToolProgramFolder(programs);
  const provider = await startFakeProvider();
  const [defaultModel] = backend.models;
  addConnection(SLUG, { ...backend.connect(provider.url), models: backend.models.toReversed(), defaultModel });
  afterAll(async () => {
    await provider.close();
    rmSync(programs, { recursive: true });
  });
  return { backend, provider };
}

type Reply = 'yes' | 'no' | 'always' | 'never answered';

/** A session with its own workspace and project folder. It ends with its test. */
export class TestChat {
  root = mkdtempSync(join(homedir(), 'workspace-'));
  readonly project = mkdtempSync(join(homedir(), 'project-'));
  readonly events: SessionEvent[] = [];
  readonly questions: BasePermissionRequest[] = [];
  /**
   * The answers to the next permission questions, in order. When the list is empty, every question is answered with
   * "no".
   */
  replies: Reply[] = [];
  sessions = this.#startManager();
  id = '';
  workspaceId = '';
  readonly #stage: Stage;

  private constructor(stage: Stage) {
    this.#stage = stage;
  }

  static async start(stage: Stage, permissionMode: PermissionMode, llmConnection = SLUG) {
    stage.provider.reset();
    await stage.backend.signIn(SLUG, KEY);
    const chat = new TestChat(stage);
    onTestFinished(() => chat.sessions.cleanup());
    chat.workspaceId = addWorkspace({ name: 'Work', rootPath: chat.root }).id;
    const fields = { llmConnection, permissionMode, workingDirectory: chat.project };
    chat.id = (await chat.sessions.createSession(chat.workspaceId, fields)).id;
    await chat.sessions.runCommand(chat.id, { type: 'rename', name: 'Needs no title' });
    return chat;
  }

  get folder(): string {
    return getSessionPath(this.root, this.id);
  }

  async restart(): Promise<void> {
    await this.sessions.cleanup();
    this.sessions = this.#startManager();
    await this.sessions.initialize();
  }

  /** Moves the workspace's folder while the application is closed. */
  async moveWorkspace(): Promise<void> {
    await this.sessions.cleanup();
    const moved = `${this.root}-moved`;
    renameSync(this.root, moved);
    this.root = moved;
    this.workspaceId = addWorkspace({ name: 'Moved', rootPath: moved }).id;
    await this.restart();
  }

  /** Sends a message. Returns the messages that were added after it. */
  async send(text: string, reply?: Step | Step[]): Promise<Message[]> {
    if (reply) this.#stage.provider.use({ when: text, reply });
    const before = (await this.messages()).length;
    await this.sessions.sendMessage(this.id, text);
    return (await this.messages()).slice(before + 1);
  }

  /** Runs a turn in which the model makes these calls, one after the other. Returns the messages of the calls. */
  async call(...calls: ToolCall[]): Promise<Message[]> {
    const steps = [...calls.map((tool) => ({ tool })), { text: 'Done' }];
    return (await this.send(`Calls ${this.events.length}.`, steps)).filter(({ role }) => role === 'tool');
  }

  async messages(): Promise<Message[]> {
    return (await this.sessions.getSession(this.id))?.messages ?? [];
  }

  /** The latest request to the model, as JSON. */
  lastRequest(): string {
    return JSON.stringify(this.#stage.provider.requests.findLast(({ turn }) => turn)?.body);
  }

  has(name: string): boolean {
    return existsSync(join(this.project, name));
  }

  processes() {
    return findProcessesWith(`ZORVA_SESSION_DIR=${this.folder}`);
  }

  /** The processes of the runtime itself, without the commands that it runs. */
  runtimes() {
    return this.processes().filter(({ commandLine }) => this.#stage.backend.program.test(commandLine));
  }

  /** Returns the ids of the killed processes. */
  killRuntime(): number[] {
    const pids = this.runtimes().map(({ pid }) => pid);
    for (const pid of pids) process.kill(pid, 'SIGKILL');
    return pids;
  }

  async addSource(slug: string, fields: object, isOn = true): Promise<void> {
    const config = { id: slug, slug, name: slug, enabled: true, provider: 'custom', ...fields };
    writeFile(join(this.root, 'sources', slug, 'config.json'), config);
    if (isOn) await this.switchOn(slug);
  }

  switchOn(...sourceSlugs: string[]) {
    return this.sessions.runCommand(this.id, { type: 'setSources', sourceSlugs });
  }

  /** Adds a source with tools such as "get-sum", "get-env" and "toggle-simulated-logging". */
  addMcpSource(env: Record<string, string> = {}, isOn = true, slug = 'my-src'): Promise<void> {
    const args = [inRepository('node_modules/@modelcontextprotocol/server-everything/dist/index.js')];
    const mcp = { transport: 'stdio', command: process.execPath, args, env };
    return this.addSource(slug, { type: 'mcp', mcp }, isOn);
  }

  /** Adds the source "my-src". `tools` has the annotations of each tool, and every call returns `content`. */
  addToolServer(tools: Record<string, object | undefined>, content: object[] = []): Promise<void> {
    const list = Object.entries(tools).map(([name, annotations]) => ({
      name,
      annotations,
      inputSchema: { type: 'object' },
    }));
    const script = `require('readline').createInterface(process.stdin).on('line', (line) => {
      const { id, method, params } = JSON.parse(line);
      const results = {
        initialize: { protocolVersion: params?.protocolVersion, capabilities: { tools: {} }, serverInfo: { name: 's', version: '1' } },
        'tools/list': { tools: ${JSON.stringify(list)} },
      };
      const result = results[method] ?? { content: ${JSON.stringify(content)} };
      if (id !== undefined) console.log(JSON.stringify({ jsonrpc: '2.0', id, result }));
    });`;
    const mcp = { transport: 'stdio', command: process.execPath, args: ['-e', script] };
    return this.addSource('my-src', { type: 'mcp', mcp });
  }

  #startManager(): SessionManager {
    return new SessionManager((_, __, ...args) => {
      const event = args[0] as SessionEvent | undefined;
      if (event?.type) this.events.push(event);
      if (event?.type === 'permission_request') this.#answer(event.request);
    });
  }

  #answer(request: BasePermissionRequest): void {
    if (this.questions.some(({ requestId }) => requestId === request.requestId)) return;
    this.questions.push(request);
    const reply = this.replies.shift() ?? 'no';
    if (reply === 'never answered') return;
    setImmediate(() =>
      this.sessions.respondToPermission(this.id, request.requestId, reply !== 'no', reply === 'always'),
    );
  }
}

export function inWords(messages: Message[]): string[] {
  return messages.map(({ role, content }) => `${role}: ${content}`);
}

/** Returns the files in the home folder that contain the text. */
export function filesWith(text: string): string[] {
  return filesIn(homedir()).filter((file) => bytesOf(file).includes(text));
}
