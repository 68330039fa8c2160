import type { InterceptedRun } from './intercept.ts';

/** The runtime sends its requests to this address unless its environment names another one. */
export const ANTHROPIC_URL = 'https://api.anthropic.com';

/**
 * Returns the environment variables for one start of the Claude runtime. The caller chooses a new `runId` for every
 * start, and gets the errors of that start with `getLastApiError`. Without a session folder, the labels of tool calls
 * are not stored.
 */
export function interceptorEnv(run: { runId: string; sessionDir?: string }): Record<string, string> {
  return { ZORVA_RUN_ID: run.runId, ZORVA_SESSION_DIR: run.sessionDir ?? '' };
}

/** Reads the variables that `interceptorEnv` returns. Called in the runtime's process. */
export function runOf(env: NodeJS.ProcessEnv): InterceptedRun {
  return {
    // The address is read for each request, because the runtime can change it according to its own settings.
    get baseUrl() {
      return env.ANTHROPIC_BASE_URL?.trim() || ANTHROPIC_URL;
    },
    runId: env.ZORVA_RUN_ID,
    sessionDir: env.ZORVA_SESSION_DIR,
    isLogged: env.ZORVA_LOG_REQUESTS === '1',
  };
}
