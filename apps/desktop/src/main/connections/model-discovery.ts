import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { AgentProvider } from '@zorva-agent/core';
import { reasonOf } from '@zorva-agent/core/utils';
import { listCodexModels, listCopilotModels, type ListedModel } from '@zorva-agent/shared/agent';
import {
  findProvider,
  getLlmConnection,
  getLlmConnections,
  providerTypeToAgentProvider,
  updateLlmConnection,
} from '@zorva-agent/shared/config';
import { getCredentialManager } from '@zorva-agent/shared/credentials';
import { LEGACY_CONFIG_DIR } from '@zorva-agent/shared/directories';
import { createLogger, createRedactor, withoutSecrets } from '@zorva-agent/shared/utils';

// Asks the runtimes of Codex and Copilot which models they offer, and stores the answer.

const log = createLogger('ipc');

const CODEX_MODEL_REFRESH_INTERVAL = 30 * 60_000;

const DISCOVERIES: Record<AgentProvider, ((slug: string) => Promise<void>) | null> = {
  anthropic: null,
  openai: fetchAndStoreCodexModels,
  copilot: fetchAndStoreCopilotModels,
};

/**
 * Asks the runtime of a connection for its models, and stores the list. Does nothing for a compatible endpoint, because
 * Codex would return OpenAI's models instead of the endpoint's. Throws only if the request to Copilot fails. The other
 * providers have a built-in list of models, which stays in use after a failure.
 */
export async function discoverModels(slug: string): Promise<void> {
  const provider = findProvider(getLlmConnection(slug)?.providerType ?? '');
  if (provider?.endpoint === 'own') await DISCOVERIES[provider.runtime]?.(slug);
}

/** Refreshes the Codex models now and every half hour. Returns a function that stops this. */
export function startCodexModelRefresh(): () => void {
  const refresh = async () => {
    for (const { slug, providerType } of getLlmConnections()) {
      if (providerType === 'openai') await fetchAndStoreCodexModels(slug);
    }
  };
  const timer = setInterval(refresh, CODEX_MODEL_REFRESH_INTERVAL).unref();
  void refresh();
  return () => clearInterval(timer);
}

/**
 * Loads the list of models again, because the user has asked for it. Fails if the connection's provider cannot list its
 * models.
 */
export async function refreshModels(slug: string): Promise<void> {
  const connection = getLlmConnection(slug);
  if (!connection) throw new Error('Connection not found');
  const runtime = providerTypeToAgentProvider(connection.providerType);
  if (!DISCOVERIES[runtime]) throw new Error('Model refresh not supported for this provider');
  if (runtime === 'copilot' && !(await getCredentialManager().getLlmOAuth(slug))) throw new Error('Not authenticated');
  await discoverModels(slug);
}

async function fetchAndStoreCopilotModels(slug: string): Promise<void> {
  const models = await listCopilotModelsOnRecord(slug);
  if (models.length === 0) {
    throw new Error('No models returned from Copilot API. Your Copilot plan may not support this feature.');
  }
  storeModels(slug, models);
}

/** Lists the models of Copilot. Writes each step into a file, so that the reason of a failure can be found. */
async function listCopilotModelsOnRecord(slug: string): Promise<ListedModel[]> {
  const token = (await getCredentialManager().getLlmOAuth(slug))?.accessToken;
  const redact = createRedactor(token ? [token] : []);
  let lines = '';
  const record = (text: string) => {
    const line = withoutSecrets(redact(text));
    lines += `[${new Date().toISOString()}] ${line}\n`;
    log.info(line);
  };
  try {
    record('Starting Copilot client...');
    const models = await listCopilotModels(slug, () => record('Copilot client started, fetching models...'));
    record(`listModels returned ${models.length} models: ${models.map(({ id }) => id).join(', ')}`);
    return models;
  } catch (error) {
    record(`Copilot listModels FAILED: ${reasonOf(error)}`);
    if (error instanceof Error && error.stack) record(`Stack: ${error.stack}`);
    throw error;
  } finally {
    // A failure does not matter, because the log contains the same lines.
    await writeFile(join(LEGACY_CONFIG_DIR, 'copilot-debug.log'), lines).catch(() => {});
  }
}

async function fetchAndStoreCodexModels(slug: string): Promise<void> {
  try {
    const models = await listCodexModels(slug);
    if (models.length === 0) log.warn(`No models returned from Codex model/list for connection: ${slug}`);
    else storeModels(slug, models);
  } catch (error) {
    log.warn(`Codex model fetch failed for ${slug}: ${withoutSecrets(reasonOf(error))}`);
  }
}

function storeModels(slug: string, listed: ListedModel[]): void {
  // Reads the connection again, because the user may have changed its default model or its address while the list was
  // being loaded.
  const connection = getLlmConnection(slug);
  if (connection?.providerType !== listed[0]?.provider) return;
  const chosen = listed.find(({ id }) => id === connection?.defaultModel) ?? listed.find(({ isDefault }) => isDefault);
  const models = listed.map(({ isDefault, ...model }) => model);
  updateLlmConnection(slug, { models, defaultModel: (chosen ?? listed[0])?.id });
  log.info(`Fetched ${models.length} models for ${slug}: ${models.map(({ id }) => id).join(', ')}`);
}
