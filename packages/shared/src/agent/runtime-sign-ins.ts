/*
 * Maps an agent provider to the sign-in of its runtime; the Record type rejects a provider that
 * has no entry.
 */
import type { AgentProvider } from '@zorva-agent/core';
import type { RuntimeSignIn } from '../auth/index.ts';
import { claudeSignIn } from './claude/sign-in.ts';
import { codexSignIn } from './codex/sign-in.ts';
import { copilotSignIn } from './copilot/sign-in.ts';

export const runtimeSignIns: Record<AgentProvider, RuntimeSignIn> = {
  anthropic: claudeSignIn,
  openai: codexSignIn,
  copilot: copilotSignIn,
};
