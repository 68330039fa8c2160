import type { BasePermissionRequest } from '@zorva-agent/core';
import { reasonOf } from '@zorva-agent/core/utils';
import { createLogger, findToolSource, firstFreeName } from '../../utils/index.ts';
import { DENIED, parseMcpName, type Question, type ToolHints } from '../gate/index.ts';
import type { PermissionManager } from '../permission-manager.ts';
import type { PromptBuilderConfig } from './prompt-builder.ts';
import type { SourceManager } from './source-manager.ts';
import { prepareToolInput, type PreparedInput } from './tool-input.ts';

const log = createLogger('agent');

interface JudgedAgent {
  readonly workingFolder: string;
  /** Shows a question to the user. Without this callback, every question is answered with "no". */
  onPermissionRequest?: (request: BasePermissionRequest) => void;
  onPermissionResolved?: (requestId: string) => void;
  /** Returns what a source's server declares about its tool, for example that it only reads. */
  readToolHints(server: string, tool: string): Promise<ToolHints>;
}

interface JudgedParts {
  config: Pick<PromptBuilderConfig, 'workspace' | 'agentConfig'>;
  permissionManager: PermissionManager;
  sourceManager: SourceManager;
}

type Request = BasePermissionRequest & Pick<Question, 'covers'>;

interface OpenQuestion {
  request: Request;
  answer(isAllowed: boolean): void;
}

/** Decides whether an agent's tool calls may run, and asks the user where the permission mode requires it. */
export class ToolJudge {
  readonly #agent: JudgedAgent;
  readonly #parts: JudgedParts;
  readonly #questions = new Map<string, OpenQuestion>();
  readonly #askedIds = new Set<string>();

  constructor(agent: JudgedAgent, parts: JudgedParts) {
    this.#agent = agent;
    this.#parts = parts;
  }

  /**
   * Decides whether a tool call may run. Every call must pass this check before it runs. If the user must decide, this
   * waits until `answer` is called with the request id.
   */
  async judge(
    requestId: string,
    toolName: string,
    toolInput: unknown,
    cwd: string,
  ): Promise<PreparedInput & { wasAsked?: boolean }> {
    const { config, permissionManager } = this.#parts;
    const isExplore = permissionManager.getPermissionMode() === 'safe';
    const prepared = prepareToolInput(toolName, toolInput, {
      workspace: config.workspace,
      skillSlugs: config.agentConfig?.skillSlugs,
      cwd,
      isExplore,
    });
    const input = (prepared.kind === 'ready' && prepared.updatedInput) || toolInput;
    const hints = isExplore ? await this.#findHints(toolName) : undefined;
    // This tool resolves paths from the working folder, even when the shell is in another folder.
    const folder = toolName === 'mcp__session__call_llm' ? this.#agent.workingFolder : cwd;
    const judgement = permissionManager.evaluateToolCall(toolName, input, folder, hints);
    if (judgement.kind === 'refuse') return { kind: 'refuse', reason: `[ERROR] ${judgement.reason}` };
    if (judgement.kind === 'allow' || prepared.kind === 'refuse') return prepared;
    const { type, command, links, covers } = judgement;
    const what = { bash: 'Execute', file_write: toolName, mcp_mutation: 'MCP', api_mutation: 'MCP' }[
      type ?? 'file_write'
    ];
    const description = `${what}: ${command}`;
    const isAllowed = await this.ask({ requestId, toolName, type, command, links, covers, description, input });
    if (!isAllowed) return { kind: 'refuse', reason: DENIED };
    // A link may have been changed while the user was reading. The call would then change a file that they did not see.
    const current = permissionManager.evaluateToolCall(toolName, input, folder, hints);
    if (current.kind === 'ask' && filesIn(current) !== filesIn(judgement)) {
      const reason = `[ERROR] A link was changed before the answer came. Now it is: ${filesIn(current)}`;
      return { kind: 'refuse', reason };
    }
    return { ...prepared, wasAsked: true };
  }

  /** Resolves when the user answers, without a time limit. */
  ask(request: Omit<Request, 'isOnceOnly'>): Promise<boolean> {
    if (!this.#agent.onPermissionRequest) return Promise.resolve(false);
    const isOnceOnly = request.covers.length === 0 || undefined;
    // The model's provider chooses the ids. If two calls had the same id, a "yes" to the first would also allow the
    // second.
    const requestId = firstFreeName(request.requestId, (id) => this.#askedIds.has(id));
    this.#askedIds.add(requestId);
    return new Promise((answer) => {
      const question = { request: { ...request, requestId, isOnceOnly }, answer };
      this.#questions.set(requestId, question);
      this.#agent.onPermissionRequest?.(question.request);
    });
  }

  /** Passes on the user's answer. Ignored if the question is already settled. */
  answer(requestId: string, isAllowed: boolean, isAlways = false): void {
    const question = this.#questions.get(requestId);
    if (!question) return;
    this.#settle(question, isAllowed);
    if (!isAllowed || !isAlways) return;
    const { permissionManager } = this.#parts;
    permissionManager.alwaysAllow(question.request.covers);
    // The answer also covers questions that are already waiting.
    for (const other of this.#questions.values()) {
      if (permissionManager.isAlwaysAllowed(other.request.covers)) this.#settle(other, true);
    }
  }

  get hasOpenQuestions(): boolean {
    return this.#questions.size > 0;
  }

  repeatQuestions(): void {
    for (const { request } of this.#questions.values()) this.#agent.onPermissionRequest?.(request);
  }

  /** Called when a turn ends, so that the calls with open questions do not run. */
  refuseQuestions(): void {
    for (const requestId of this.#questions.keys()) this.answer(requestId, false);
  }

  #settle({ request: { requestId }, answer }: OpenQuestion, isAllowed: boolean): void {
    this.#questions.delete(requestId);
    answer(isAllowed);
    this.#agent.onPermissionResolved?.(requestId);
  }

  /** Returns undefined when the server gives no hints. The tool is then judged by its name. */
  async #findHints(toolName: string): Promise<ToolHints | undefined> {
    const { server, tool } = parseMcpName(toolName) ?? {};
    if (!server || !tool || !findToolSource(toolName, this.#parts.sourceManager.getActiveSlugs())) return undefined;
    try {
      return await this.#agent.readToolHints(server, tool);
    } catch (error) {
      log.debug(`${server} does not say what ${tool} does: ${reasonOf(error)}`);
      return undefined;
    }
  }
}

/** Returns the part of a question that names the files which the call would change. */
function filesIn({ command, links = [] }: Question): string {
  return [command, ...links].join('\n');
}
