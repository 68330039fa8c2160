import type { HookCallback, Options } from '@anthropic-ai/claude-agent-sdk';
import { reasonOf } from '@zorva-agent/core/utils';
import * as z from 'zod';
import type { RuntimeHooks } from '../backend/types.ts';
import { withSlashes } from '../commands/index.ts';
import type { PreparedInput } from '../core/tool-input.ts';
import { applyGlobs } from './search-globs.ts';

/** Returns a refusal, or the adjusted input for the tool. */
type Judge = (toolUseId: string, toolName: string, toolInput: unknown, cwd: string) => Promise<PreparedInput>;

/** The time in seconds that the user has for an answer. Above 2147483 the runtime does not wait at all. */
const LONGEST_QUESTION = 2_000_000;

/**
 * Judges every tool call in a hook before the call runs. The runtime also asks `canUseTool` about some sensitive files,
 * and whenever the hook has failed. `canUseTool` therefore allows only calls that the hook has allowed.
 */
export function createToolGate(
  judge: Judge,
  userHooks: RuntimeHooks = {},
): Pick<Options, 'permissionMode' | 'hooks' | 'canUseTool'> {
  const letThrough = new Set<string>();

  const judgeInHook: HookCallback = async (input) => {
    if (input.hook_event_name !== 'PreToolUse') return {};
    const { tool_use_id: id, tool_name: name, tool_input, cwd } = input;
    const readable = name === 'Bash' ? withReadablePaths(tool_input) : undefined;
    const verdict = await judge(id, name, readable ?? tool_input, cwd).catch((error): PreparedInput => ({
      kind: 'refuse',
      reason: `${name} cannot be judged, and does not run: ${reasonOf(error)}`,
    }));
    if (verdict.kind === 'refuse') return blockWithReason(verdict.reason);
    letThrough.add(id);
    const judged = verdict.updatedInput ?? readable;
    const updatedInput = applyGlobs(name, judged ?? tool_input, cwd) ?? judged;
    return { hookSpecificOutput: { hookEventName: 'PreToolUse', permissionDecision: 'allow', updatedInput } };
  };

  return {
    permissionMode: 'default',
    hooks: {
      ...userHooks,
      PreToolUse: [{ hooks: [judgeInHook], timeout: LONGEST_QUESTION }, ...(userHooks.PreToolUse ?? [])],
    },
    canUseTool: async (name, input, { toolUseID }) =>
      letThrough.has(toolUseID)
        ? { behavior: 'allow', updatedInput: input }
        : { behavior: 'deny', message: `${name} was not judged, and does not run.` },
  };
}

const callSchema = z.looseObject({ command: z.string() });

/** Converts Windows paths before the command is judged, because bash must run exactly the text that was judged. */
function withReadablePaths(input: unknown): Record<string, unknown> | undefined {
  const call = process.platform === 'win32' ? callSchema.safeParse(input).data : undefined;
  return call && { ...call, command: withSlashes(call.command) };
}

function blockWithReason(permissionDecisionReason: string) {
  return {
    hookSpecificOutput: { hookEventName: 'PreToolUse', permissionDecision: 'deny', permissionDecisionReason },
  } as const;
}
