import type { InterceptedRun } from './intercept.ts';

/** Where requests go that name no other place. */
export const ANTHROPIC_URL = 'https://api.anthropic.com';

/**
 * For the environment of one start of the Claude runtime. `runId` is of the caller's choice and new for every start:
 * `getLastApiError` finds the failures of that start by it. Without a session, the labels of tool calls are dropped.
 */
export function interceptorEnv(run: { runId: string; sessionDir?: string }): Record<string, string> {
  return { ZORVA_RUN_ID: run.runId, ZORVA_SESSION_DIR: run.sessionDir ?? '' };
}

/** The other side of it, in the runtime's process. */
export function runOf(env: NodeJS.ProcessEnv): InterceptedRun {
  return {
    // Read each time: the runtime may take another one from its own settings.
    get baseUrl() {
      return env.ANTHROPIC_BASE_URL?.trim() || ANTHROPIC_URL;
    },
    runId: env.ZORVA_RUN_ID,
    sessionDir: env.ZORVA_SESSION_DIR,
    isLogged: env.ZORVA_LOG_REQUESTS === '1',
  };
}
