import { userInfo } from 'node:os';
import { resolve } from 'node:path';
import { pathStartsWith, reasonOf } from '@zorva-agent/core/utils';
import * as z from 'zod';
import { followLinks } from '../../utils/index.ts';
import { toToolCall, writeTargets, type ToolCall } from '../gate/tool-call.ts';
import { toPatchCall } from '../kept-runtime/patch.ts';
import type { Conversation, Verdict } from '../kept-runtime/types.ts';
import { quoteForShell } from './home.ts';
import type { Item, Notice } from './protocol.ts';

export interface GateOptions {
  cwd: string;
  judge: Conversation['judge'];
  /** The full names of the MCP tools of these servers, and of those asked for before. */
  listMcpTools(isCalled: (server: string) => boolean): Promise<string[]>;
  /** Codex makes no item of a call that the hook refuses: `call` is given for those. */
  onRefusal(refusal: { threadId: string; id: string; reason: string; call?: ToolCall }): void;
}

interface Passed {
  call: ToolCall;
  wasAsked: boolean;
}

const hookSchema = z.object({
  session_id: z.string(),
  /** The thread of a sub-agent. */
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
 * Two locks. A hook asks before every call, but when it breaks, Codex goes on. Then Codex asks for an approval, which only
 * a call gets that the hook has let through. The approval also tells what the hook has hidden.
 */
export class CodexGate {
  readonly #options: GateOptions;
  /** Both by thread and call. */
  readonly #passed = new Map<string, Passed>();
  readonly #running = new Map<string, { threadId: string; item: Item }>();
  #mcpTools: string[] = [];

  constructor(options: GateOptions) {
    this.#options = options;
  }

  async answerHook(body: unknown): Promise<Verdict> {
    const { session_id, agent_id, tool_use_id: id, tool_name, tool_input } = hookSchema.parse(body);
    const threadId = agent_id ?? session_id;
    this.#passed.delete(keyOf(threadId, id)); // The provider chooses the ids, and may repeat one.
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

  /** Undefined for a request that is none of the gate's. */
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

  /** Of every thread: a sub-agent's calls pass here too. */
  hear(notice: Notice): void {
    if (notice.method !== 'item/started' && notice.method !== 'item/completed') return;
    const { item } = notice;
    const threadId = notice.threadId ?? '';
    const key = keyOf(threadId, item.id);
    if (notice.method === 'item/started') return void this.#running.set(key, { threadId, item });
    this.#running.delete(key);
    this.#passed.delete(key);
  }

  /** As the model made it. */
  findCall(threadId: string, id: string): ToolCall | undefined {
    return this.#passed.get(keyOf(threadId, id))?.call;
  }

  async #translate({ name, input }: ToolCall): Promise<ToolCall> {
    if (name === 'apply_patch') return toPatchCall(input.command, this.#options.cwd);
    // Most tools for sub-agents come with their namespace in front.
    if (!name.startsWith('mcp__')) return { name: name.replace(/^multi_agent_v\d/, ''), input };
    // The hook has "_" for every other sign in the names of servers and tools.
    const inHook = (known: string) => known.replace(/\W/g, '_');
    const find = () => this.#mcpTools.filter((known) => inHook(known) === name);
    const isCalled = (server: string) => name.startsWith(inHook(`mcp__${server}__`));
    if (find().length === 0) this.#mcpTools = await this.#options.listMcpTools(isCalled);
    return { name: find()[0] ?? name, input };
  }

  /** `check` returns what speaks against a call that the hook has let through. */
  async #approve(threadId: string, id: string, check: (passed: Passed) => Promise<string | null>): Promise<boolean> {
    const passed = this.#passed.get(keyOf(threadId, id));
    const reason = passed ? await check(passed) : NOT_JUDGED;
    if (reason !== null) this.#options.onRefusal({ threadId, id, reason });
    return reason === null;
  }

  async #checkFolder({ call, wasAsked }: Passed, named: string | null | undefined): Promise<string | null> {
    const { cwd } = this.#options;
    const { name, input } = call;
    if (name !== 'Bash' || !named) return NOT_JUDGED;
    const folder = followLinks(named) ?? named; // A link may lead out of the working folder.
    if (folder === cwd) return null;
    // A yes holds for the whole working folder. What passes unasked may depend on what lies in the folder.
    if (pathStartsWith(folder, cwd)) return wasAsked ? null : this.#objectTo(call, folder);
    return this.#objectTo({
      name,
      input: { ...input, command: `cd ${quoteForShell(folder)}${usesPowerShell() ? ';' : ' &&'} ${input.command}` },
    });
  }

  async #checkFiles({ call }: Passed, item: Item | undefined): Promise<string | null> {
    if (item?.type !== 'fileChange') return NOT_JUDGED;
    const actual = { name: 'Edit', input: { changes: item.changes } };
    // Codex takes a patch out of a shell command, too.
    if (call.name === 'Bash') return this.#objectTo(actual);
    const judged = writeTargets(call).map((path) => resolve(String(path)));
    return writeTargets(actual).every((path) => judged.includes(String(path))) ? null : NOT_JUDGED;
  }

  /** The request names only the server, so all its running calls count. Any other question of a server gets a no. */
  async #approveMcpCall(params: unknown): Promise<boolean> {
    const request = elicitationSchema.safeParse(params).data;
    let hasCall = false;
    for (const { threadId, item } of this.#running.values()) {
      if (threadId !== request?.threadId || item.type !== 'mcpToolCall' || item.server !== request.serverName) continue;
      hasCall = true;
      const name = `mcp__${item.server}__${item.tool}`;
      const isApproved = await this.#approve(threadId, item.id, async (passed) => {
        if (passed.call.name === name) return null;
        // Codex cuts long names, and numbers those that look alike.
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

/** Codex calls every shell "Bash", and takes the one in which the user logs in. */
function usesPowerShell(): boolean {
  if (process.platform === 'win32') return true;
  try {
    return /pwsh|powershell/i.test(userInfo().shell ?? '');
  } catch {
    return false; // A user without an entry has no such shell.
  }
}

function keyOf(threadId: string, id: string): string {
  return `${threadId} ${id}`;
}
