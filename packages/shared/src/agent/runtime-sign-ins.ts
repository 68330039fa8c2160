import type { AgentProvider } from '@zorva-agent/core';
import type { RuntimeSignIn } from '../auth/index.ts';
import { codexSignIn } from './codex/sign-in.ts';
import { copilotSignIn } from './copilot/sign-in.ts';

export const runtimeSignIns: Partial<Record<AgentProvider, RuntimeSignIn>> = {
  openai: codexSignIn,
  copilot: copilotSignIn,
};
