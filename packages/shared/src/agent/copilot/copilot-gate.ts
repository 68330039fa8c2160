import type { CopilotSession, SessionConfig, SessionEvent } from '@github/copilot-sdk';
import { reasonOf } from '@zorva-agent/core/utils';
import { createLogger } from '../../utils/index.ts';
import type { ToolCall } from '../gate/tool-call.ts';
import type { Conversation } from '../kept-runtime/types.ts';
import { pinArguments, translateCall, type CopilotCall } from './tool-calls.ts';

const log = createLogger('copilot');

/** For every session. What a project brings along runs nothing, and neither does a call that no hook has allowed. */
export const LOCKED = {
  enableFileHooks: false,
  enableConfigDiscovery: false,
  // It starts the language servers that the project's ".github/lsp.json" names.
  excludedTools: ['lsp'],
  // The runtime would call on it by itself, with the user's account, though it is none of the session's sources.
  disabledMcpServers: ['github-mcp-server'],
  onPermissionRequest: () => ({ kind: 'reject' }),
} satisfies SessionConfig;

export interface CopilotGate {
  config: Required<Pick<SessionConfig, 'hooks' | 'onPermissionRequest'>>;
  hear(event: SessionEvent): void;
}

/** The hook decides. Before most calls of a sub-agent the runtime asks once more, and gets the same decision. */
export function createGate(
  { judge, shorten }: Pick<Conversation, 'judge' | 'shorten'>,
  getSession: () => CopilotSession | undefined,
): CopilotGate {
  /** What the hook has let through since the user's message. The hook does not know the calls' ids. */
  const passed = new Set<string>();
  const running = new Map<string, string>();

  /** A hook calls an MCP tool "<server>-<tool>", and both names may hold hyphens. */
  async function translate({ toolName, toolArgs }: CopilotCall, cwd: string): Promise<ToolCall> {
    const list = toolName.includes('-') ? await getSession()?.rpc.tools.getCurrentMetadata() : undefined;
    const { mcpServerName, mcpToolName } = list?.tools?.find(({ name }) => name === toolName) ?? {};
    const call = translateCall({ toolName, toolArgs, mcpServerName, mcpToolName }, cwd);
    // Only the pages have one name for every shell.
    return toolName === 'powershell' ? { ...call, name: 'PowerShell' } : call;
  }

  const hooks: SessionConfig['hooks'] = {
    // It must not throw: the SDK takes that for "no opinion".
    async onPreToolUse(input) {
      try {
        const call = await translate(input, input.workingDirectory);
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
