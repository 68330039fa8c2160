import type { CopilotSession, SessionConfig, SessionEvent } from '@github/copilot-sdk';
import { reasonOf } from '@zorva-agent/core/utils';
import { createLogger } from '../../utils/index.ts';
import type { ToolCall } from '../gate/tool-call.ts';
import type { Conversation } from '../kept-runtime/types.ts';
import { pinArguments, translateCall, type CopilotCall } from './tool-calls.ts';

const log = createLogger('copilot');

/**
 * The options of every session. They keep a project's programs from running, and refuse every call that the hook has
 * not allowed.
 */
export const LOCKED = {
  enableFileHooks: false,
  enableConfigDiscovery: false,
  // The runtime would read files such as "AGENTS.md" without a permission check, and a clone can contain a link of this
  // name to the user's keys. The system prompt lists these files, so that the agent reads them with its tools.
  skipCustomInstructions: true,
  enableOnDemandInstructionDiscovery: false,
  // This tool starts the language servers that the project's ".github/lsp.json" names.
  excludedTools: ['lsp'],
  // The runtime would use this server with the user's account, although the session has no such source.
  disabledMcpServers: ['github-mcp-server'],
  onPermissionRequest: () => ({ kind: 'reject' }),
} satisfies SessionConfig;

export interface CopilotGate {
  config: Required<Pick<SessionConfig, 'hooks' | 'onPermissionRequest'>>;
  hear(event: SessionEvent): void;
}

/**
 * Judges every call in a hook. The runtime also asks for permission before most calls of a sub-agent, and gets the same
 * decision.
 */
export function createGate(
  { judge, shorten }: Pick<Conversation, 'judge' | 'shorten'>,
  getSession: () => CopilotSession | undefined,
): CopilotGate {
  /**
   * The calls that the hook has allowed since the user's latest message. They are compared by content, because the hook
   * does not get their ids.
   */
  const passed = new Set<string>();
  const running = new Map<string, string>();

  /**
   * Translates a call from the hook's input. In that input, an MCP tool has the name "<server>-<tool>". Both parts can
   * contain hyphens, so the runtime's list of tools is needed to separate them. Returns null if the list does not
   * contain the tool, for example because its source was switched off.
   */
  async function translate({ toolName, toolArgs }: CopilotCall, cwd: string): Promise<ToolCall | null> {
    const list = toolName.includes('-') ? await getSession()?.rpc.tools.getCurrentMetadata() : undefined;
    const tool = list?.tools?.find(({ name }) => name === toolName);
    if (list?.tools && !tool) return null;
    const { mcpServerName, mcpToolName } = tool ?? {};
    const call = translateCall({ toolName, toolArgs, mcpServerName, mcpToolName }, cwd);
    // `translateCall` uses the name "Bash" for all shells, as the pages do. The permission check must know the real
    // shell.
    return toolName === 'powershell' ? { ...call, name: 'PowerShell' } : call;
  }

  const hooks: SessionConfig['hooks'] = {
    // Must not throw, because the SDK would treat that as "no decision".
    async onPreToolUse(input) {
      try {
        const call = await translate(input, input.workingDirectory);
        // The hook also runs for missing tools. The other runtimes report them without a question to the user.
        if (!call) {
          const permissionDecisionReason = `No such tool available: ${input.toolName}`;
          return { permissionDecision: 'deny', permissionDecisionReason };
        }
        const verdict = await judge(call, input.workingDirectory);
        if (verdict.kind === 'refuse') return { permissionDecision: 'deny', permissionDecisionReason: verdict.reason };
        passed.add(keyOf(input.toolName, input.toolArgs));
        return { permissionDecision: 'allow', modifiedArgs: pinArguments(input.toolArgs, call, verdict.updatedInput) };
      } catch (error) {
        const permissionDecisionReason = `${input.toolName} cannot be judged, and does not run: ${reasonOf(error)}`;
        return { permissionDecision: 'deny', permissionDecisionReason };
      }
    },
    async onPostToolUse({ toolName, toolArgs, toolResult, workingDirectory: cwd }) {
      try {
        const text = await shorten(translateCall({ toolName, toolArgs }, cwd), toolResult.textResultForLlm ?? '');
        return text === null ? undefined : { modifiedResult: { ...toolResult, textResultForLlm: text.toWellFormed() } };
      } catch (error) {
        log.debug(`Large response handling failed: ${reasonOf(error)}`);
        return undefined;
      }
    },
  };
  return {
    config: {
      hooks,
      onPermissionRequest: ({ toolCallId = '' }) => ({
        kind: passed.has(running.get(toolCallId) ?? '') ? 'approve-once' : 'reject',
      }),
    },
    hear({ type, data, agentId }) {
      if (type === 'user.message' && !agentId) passed.clear();
      if (type === 'tool.execution_start') running.set(data.toolCallId, keyOf(data.toolName, data.arguments));
      if (type === 'tool.execution_complete') running.delete(data.toolCallId);
    },
  };
}

function keyOf(toolName: string, toolArgs: unknown): string {
  return JSON.stringify([toolName, toolArgs]);
}
