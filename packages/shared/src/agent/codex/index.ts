/*
 * Describes Codex to the shared runtime code: how to find access, start a runtime, resolve a model
 * id and explain an error. The model listing passes the same description on, together with its own
 * time limit and messages.
 */
import { DEFAULT_CODEX_MODEL, getModelIdByShortName } from '../../config/index.ts';
import { listModels } from '../kept-runtime/list-models.ts';
import type { ListedModel, RuntimeKind } from '../kept-runtime/types.ts';
import { findCodexAccess, type CodexAccess } from './access.ts';
import { CodexRuntime } from './codex-runtime.ts';
import { parseCodexError } from './errors.ts';

/**
 * Model ids that older versions of this application have stored. Each is replaced by the current model with the given
 * short name.
 */
const LEGACY_MODELS = new Map([
  ['codex', 'Codex'],
  ['codex-mini', 'Codex Mini'],
]);

export const codex: RuntimeKind<CodexAccess> = {
  name: 'Codex',
  provider: 'openai',
  defaultModel: DEFAULT_CODEX_MODEL,
  homeName: '.codex-home',
  conversations: /^sessions$/,
  findAccess: findCodexAccess,
  create: (access, place) => new CodexRuntime(access, place),
  resolveModel: resolveCodexModelId,
  explain: parseCodexError,
};

/**
 * A stored 'codex' becomes the id of the model with the short name 'Codex'. An id that is not in
 * the map is returned unchanged.
 */
function resolveCodexModelId(model: string): string {
  const shortName = LEGACY_MODELS.get(model);
  return shortName ? getModelIdByShortName(shortName) : model;
}

/**
 * Both messages state the limit in words, so they must change together with `limitMs`.
 */
export function listCodexModels(connectionSlug: string): Promise<ListedModel[]> {
  return listModels(codex, connectionSlug, {
    limitMs: 15_000,
    slowStart: 'Codex app-server failed to start within 15 seconds.',
    slowList: 'Codex model listing timed out after 15 seconds.',
  });
}
