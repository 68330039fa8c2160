/*
 * Describes Copilot to the code that the runtimes share, as one record: where the token comes
 * from, how a runtime is made with it, and how a failure is explained. Listing the models passes
 * on the same record, together with its own time limit and texts.
 */
import { getCredentialManager } from '../../credentials/index.ts';
import { ExplainedError } from '../kept-runtime/failure.ts';
import { listModels } from '../kept-runtime/list-models.ts';
import type { ListedModel, RuntimeKind } from '../kept-runtime/types.ts';
import { CopilotRuntime } from './copilot-runtime.ts';
import { NOT_SIGNED_IN, parseCopilotError } from './errors.ts';

/** `Access` is the token of a GitHub account, which does not expire. */
export const copilot: RuntimeKind<string> = {
  name: 'GitHub Copilot',
  provider: 'copilot',
  defaultModel: 'gpt-5',
  homeName: '.copilot-config',
  // also the long tool results, because the model may read them again
  conversations: /^session-state$|copilot-tool-output/,
  async findAccess(connectionSlug) {
    const token = (await getCredentialManager().getLlmOAuth(connectionSlug))?.accessToken;
    // An empty token counts as missing too. The error already carries its explanation, so
    // `parseCopilotError` does not search its text for the names of the model list.
    if (!token) throw new ExplainedError(NOT_SIGNED_IN);
    return token;
  },
  create: (token, place) => new CopilotRuntime(token, place),
  explain: parseCopilotError,
};

export function listCopilotModels(connectionSlug: string, onStarted?: () => void): Promise<ListedModel[]> {
  // Both texts state the limit in words, so they must change together with `limitMs`.
  const limits = {
    limitMs: 30_000,
    slowStart:
      'Copilot client failed to start within 30 seconds. Check your network connection and GitHub Copilot subscription.',
    slowList:
      'Copilot model listing timed out after 30 seconds. Your GitHub token may be invalid or your Copilot plan may not support this feature.',
  };
  return listModels(copilot, connectionSlug, limits, onStarted);
}
