import { existsSync } from 'node:fs';
import { userInfo } from 'node:os';
import { resolve } from 'node:path';
import { pathStartsWith, reasonOf } from '@zorva-agent/core/utils';
import * as z from 'zod';
import { followLinks } from '../../utils/index.ts';
import { findLinksOutside } from '../commands/index.ts';
import { textOf, toToolCall, writeTargets, type ToolCall } from '../gate/tool-call.ts';
import { toPatchCall } from '../kept-runtime/patch.ts';
import type { Conversation, Verdict } from '../kept-runtime/types.ts';
import { quoteForShell } from './home.ts';
import type { Item, Notice } from './protocol.ts';

interface GateOptions {
  cwd: string;
  judge: Conversation['judge'];
  /**
   * Reads the tools of the servers for which `isCalled` is true. Returns the full names of all tools that were read so
   * far, such as `mcp__my-source__search`.
   */
  listMcpTools(isCalled: (server: string) => boolean): Promise<string[]>;
  /** Called before a call is judged, which can take long if the user is asked. */
  onCall(threadId: string): void;
  /**
   * Called for a refused call. `call` is set if the hook has refused it. Codex does not report such a call, so the
   * receiver must show it.
   */
  onRefusal(refusal: { threadId: string; id: string; reason: string; call?: ToolCall }): void;
}

interface Passed {
  call: ToolCall;
  wasAsked: boolean;
}

const hookSchema = z.object({
  session_id: z.string(),
  /** The thread of a sub-agent, if it made the call. */
  agent_id: z.string().nullish(),
  tool_use_id: z.string(),
  tool_name: z.string(),
  tool_input: z.unknown(),
});
const approvalSchema = z.object({ threadId: z.string(), itemId: z.string(), cwd: z.string().nullish() });
const elicitationSchema = z.object({
  threadId: z.string(),
  serverName: z.string(),
  _meta: z.object({ codex_approval_kind: z.literal('mcp_tool_call') }),
});

const NOT_JUDGED = 'The call was not judged, and does not run.';

/**
 * Judges Codex's tool calls in two steps. A hook asks before every call, but Codex continues if the hook fails. Codex
 * then asks for an approval, which is given only to calls that the hook has allowed. The approval request can also
 * contain details that the hook did not get, such as the folder.
 */
export class CodexGate {
  readonly #options: GateOptions;
  /** The keys of both maps consist of the thread and the call's id. */
  readonly #passed = new Map<string, Passed>();
  readonly #running = new Map<string, { threadId: string; item: Item }>();
  #mcpTools: string[] = [];

  constructor(options: GateOptions) {
    this.#options = options;
  }

  async answerHook(body: unknown): Promise<Verdict> {
    const { session_id, agent_id, tool_use_id: id, tool_name, tool_input } = hookSchema.parse(body);
    const threadId = agent_id ?? session_id;
    this.#options.onCall(threadId);
    // Forgets an earlier call with the same id, because the provider chooses the ids and may repeat one.
    this.#passed.delete(keyOf(threadId, id));
    let call = toToolCall(tool_name, tool_input);
    let verdict: Verdict;
    try {
      call = await this.#translate(call);
      verdict = await this.#judge(call);
    } catch (error) {
      verdict = { kind: 'refuse', reason: `${tool_name} cannot be judged, and does not run: ${reasonOf(error)}` };
    }
    if (verdict.kind === 'allow') this.#passed.set(keyOf(threadId, id), { call, wasAsked: verdict.wasAsked });
    else this.#options.onRefusal({ threadId, id, reason: verdict.reason, call });
    return verdict;
  }

  /** Returns undefined for a request that is not about permissions. */
  async answerRequest(method: string, params: unknown): Promise<object | undefined> {
    if (method === 'mcpServer/elicitation/request') {
      return { action: (await this.#approveMcpCall(params)) ? 'accept' : 'decline', content: null, _meta: null };
    }
    if (method !== 'item/commandExecution/requestApproval' && method !== 'item/fileChange/requestApproval') {
      return undefined;
    }
    const { threadId, itemId, cwd } = approvalSchema.parse(params);
    const item = this.#running.get(keyOf(threadId, itemId))?.item;
    const isApproved = await this.#approve(threadId, itemId, (passed) =>
      method === 'item/fileChange/requestApproval' ? this.#checkFiles(passed, item) : this.#checkFolder(passed, cwd),
    );
    return { decision: isApproved ? 'accept' : 'decline' };
  }

  /** Receives the notifications of all threads, because calls of sub-agents are checked here too. */
  hear(notice: Notice): void {
    if (notice.method !== 'item/started' && notice.method !== 'item/completed') return;
    const { item } = notice;
    const threadId = notice.threadId ?? '';
    const key = keyOf(threadId, item.id);
    if (notice.method === 'item/started') return void this.#running.set(key, { threadId, item });
    this.#running.delete(key);
    this.#passed.delete(key);
  }

  /** Returns the call as the model made it. */
  findCall(threadId: string, id: string): ToolCall | undefined {
    return this.#passed.get(keyOf(threadId, id))?.call;
  }

  async #translate({ name, input }: ToolCall): Promise<ToolCall> {
    const patch = name === 'Bash' && !usesPowerShell() ? findPatchIn(textOf(input.command)) : undefined;
    if (name === 'apply_patch' || patch) return toPatchCall(patch ?? input.command, this.#options.cwd);
    // Most tools for sub-agents have a namespace before their name, such as "multi_agent_v1". It is removed here.
    if (!name.startsWith('mcp__')) return { name: name.replace(/^multi_agent_v\d/, ''), input };
    // In the hook's input, "_" replaces every special character in the names of servers and tools.
    const inHook = (known: string) => known.replace(/\W/g, '_');
    const find = () => this.#mcpTools.filter((known) => inHook(known) === name);
    const isCalled = (server: string) => name.startsWith(inHook(`mcp__${server}__`));
    if (find().length === 0) this.#mcpTools = await this.#options.listMcpTools(isCalled);
    return { name: find()[0] ?? name, input };
  }

  /** Approves a call that the hook has allowed. `check` returns a reason to refuse it anyway, or null. */
  async #approve(threadId: string, id: string, check: (passed: Passed) => Promise<string | null>): Promise<boolean> {
    const passed = this.#passed.get(keyOf(threadId, id));
    const reason = passed ? await check(passed) : this.#explainMissingVerdict();
    if (reason !== null) this.#options.onRefusal({ threadId, id, reason });
    return reason === null;
  }

  /** Codex starts the hook in the working folder, so no call is judged while this folder is missing. */
  #explainMissingVerdict(): string {
    const { cwd } = this.#options;
    return existsSync(cwd) ? NOT_JUDGED : `The working folder ${cwd} no longer exists. ${NOT_JUDGED}`;
  }

  async #checkFolder({ call, wasAsked }: Passed, named: string | null | undefined): Promise<string | null> {
    const { cwd } = this.#options;
    const { name, input } = call;
    if (name !== 'Bash' || !named) return NOT_JUDGED;
    const folder = followLinks(named) ?? named; // a link may lead out of the working folder
    if (folder === cwd) return null;
    // A command that the user has allowed may run in any folder below the working folder, unless it names a link there,
    // which the question did not show. A command that was allowed without a question is judged again for the actual
    // folder, because its effect can depend on the files there.
    if (pathStartsWith(folder, cwd)) {
      const hasLinks = () => findLinksOutside(String(input.command), 'bash', folder).size > 0;
      return wasAsked && !hasLinks() ? null : this.#objectTo(call, folder);
    }
    return this.#objectTo({
      name,
      input: { ...input, command: `cd ${quoteForShell(folder)}${usesPowerShell() ? ';' : ' &&'} ${input.command}` },
    });
  }

  async #checkFiles({ call }: Passed, item: Item | undefined): Promise<string | null> {
    if (item?.type !== 'fileChange') return NOT_JUDGED;
    const actual = { name: 'Edit', input: { changes: item.changes } };
    const judged = writeTargets(call).map((path) => resolve(String(path)));
    if (writeTargets(actual).every((path) => judged.includes(String(path)))) return null;
    // Codex applies a patch that it finds inside a shell command, and the hook has judged the command without the
    // folder in which it runs. So the patch is judged here.
    return this.#objectTo(actual);
  }

  /**
   * Checks all running calls of the server, because the request does not say which call it is for. Any other question
   * from a server is declined.
   */
  async #approveMcpCall(params: unknown): Promise<boolean> {
    const request = elicitationSchema.safeParse(params).data;
    let hasCall = false;
    for (const { threadId, item } of this.#running.values()) {
      if (threadId !== request?.threadId || item.type !== 'mcpToolCall' || item.server !== request.serverName) continue;
      hasCall = true;
      const name = `mcp__${item.server}__${item.tool}`;
      const isApproved = await this.#approve(threadId, item.id, async (passed) => {
        if (passed.call.name === name) return null;
        // The hook may have judged the call under another name, because Codex shortens long names and adds numbers to
        // equal ones.
        const reason = await this.#objectTo({ name, input: item.arguments });
        if (reason === null) passed.call = { name, input: item.arguments };
        return reason;
      });
      if (!isApproved) return false;
    }
    return hasCall;
  }

  async #objectTo(call: ToolCall, cwd?: string): Promise<string | null> {
    const verdict = await this.#judge(call, cwd);
    return verdict.kind === 'refuse' ? verdict.reason : null;
  }

  #judge(call: ToolCall, cwd?: string): Promise<Verdict> {
    return this.#options.judge(call.name === 'Bash' && usesPowerShell() ? { ...call, name: 'PowerShell' } : call, cwd);
  }
}

/**
 * Returns the patch of a command that only applies a patch. Codex offers the tool `apply_patch` only to the models that
 * it knows. Any other model sends the patch in a command, which Codex recognizes.
 */
function findPatchIn(command: string): string | undefined {
  return /^\s*apply_patch *<<\s*(['"]?)([\w-]+)\1\n((?:(?!\2\n).*\n)+)\2\s*$/.exec(command)?.[3];
}

/** Whether Codex runs commands in PowerShell. Codex uses the user's login shell, but reports every shell as "Bash". */
function usesPowerShell(): boolean {
  if (process.platform === 'win32') return true;
  try {
    return /pwsh|powershell/i.test(userInfo().shell ?? '');
  } catch {
    return false; // the user database has no entry for this user, and so names no login shell
  }
}

function keyOf(threadId: string, id: string): string {
  return `${threadId} ${id}`;
}
