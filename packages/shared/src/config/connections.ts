import { existsSync } from 'node:fs';
import type { ConnectionModel, LlmConnection, StoredConfig } from '@zorva-agent/core';
import * as z from 'zod';
import { getCredentialManager } from '../credentials/index.ts';
import { completeAddress, createLogger } from '../utils/index.ts';
import { loadUndamagedConfig, saveConfig } from './stored-config.ts';
import { changeWorkspaceDefaults } from './workspace-defaults.ts';

const log = createLogger('config');

// The connections in the global configuration file. Their secrets are in the credential store.

export function getLlmConnections(): LlmConnection[] {
  const connections = loadUndamagedConfig()?.llmConnections ?? [];
  return connections.map((connection) => ({
    ...connection,
    // A hand-written entry may lack the name, and the "http://" of the address.
    name: connection.name || connection.slug,
    ...(connection.baseUrl && { baseUrl: completeAddress(connection.baseUrl) }),
    ...(connection.models && { models: getOfferedModels(connection) }),
  }));
}

export function getLlmConnection(slug: string): LlmConnection | null {
  return getLlmConnections().find((connection) => connection.slug === slug) ?? null;
}

/** All connections, the default one first. */
export function getPreferredLlmConnections(): LlmConnection[] {
  const defaultSlug = getDefaultLlmConnection();
  const isDefault = ({ slug }: LlmConnection) => slug === defaultSlug;
  return getLlmConnections().toSorted((a, b) => Number(isDefault(b)) - Number(isDefault(a)));
}

/** Returns the slug of the connection that is used if the user has chosen none. */
export function getDefaultLlmConnection(): string | null {
  const config = loadUndamagedConfig();
  const first = config?.llmConnections?.[0];
  return first ? config.defaultLlmConnection || first.slug : null;
}

/** Returns false if the slug is already used, or if there is no configuration. */
export function addLlmConnection(connection: LlmConnection): boolean {
  const config = loadUndamagedConfig();
  const connections = config?.llmConnections ?? [];
  if (!config || connections.some(({ slug }) => slug === connection.slug)) return false;
  config.llmConnections = [...connections, { ...connection, createdAt: connection.createdAt || Date.now() }];
  ensureDefaultLlmConnection(config);
  saveConfig(config);
  return true;
}

/** Null in `changes` removes an optional value. Required values cannot be removed. */
export function updateLlmConnection(slug: string, changes: Partial<LlmConnection>): boolean {
  return changeConnection(slug, (stored, config) => {
    const latest = <Field extends keyof LlmConnection>(field: Field) =>
      changes[field] === undefined ? stored[field] : changes[field];
    const updated: LlmConnection = {
      ...stored,
      slug,
      name: changes.name ?? stored.name,
      providerType: changes.providerType ?? stored.providerType,
      type: changes.type ?? stored.type,
      authType: changes.authType ?? stored.authType,
      baseUrl: latest('baseUrl'),
      models: latest('models'),
      defaultModel: latest('defaultModel'),
      codexPath: latest('codexPath'),
      awsRegion: latest('awsRegion'),
      gcpProjectId: latest('gcpProjectId'),
      gcpRegion: latest('gcpRegion'),
      createdAt: changes.createdAt ?? stored.createdAt,
      lastUsedAt: latest('lastUsedAt'),
    };
    config.llmConnections = config.llmConnections?.map((connection) => (connection === stored ? updated : connection));
  });
}

/** Deletes the connection and its secrets, and removes it from the global and the workspace defaults. */
export function deleteLlmConnection(slug: string): boolean {
  const isDeleted = changeConnection(slug, (stored, config) => {
    config.llmConnections = config.llmConnections?.filter((connection) => connection !== stored);
    if (config.defaultLlmConnection !== slug) return;
    delete config.defaultLlmConnection;
    ensureDefaultLlmConnection(config);
  });
  if (!isDeleted) return false;

  changeWorkspaceDefaults(
    (defaults) =>
      defaults.defaultLlmConnection === slug ? { ...defaults, defaultLlmConnection: undefined } : defaults,
    'Failed to clean up workspace references:',
  );
  getCredentialManager()
    .deleteLlmCredentials(slug)
    .catch((error: unknown) => {
      log.error(`Failed to delete the credentials of connection '${slug}':`, error);
    });
  return true;
}

export function setDefaultLlmConnection(slug: string): boolean {
  return changeConnection(slug, (_, config) => {
    config.defaultLlmConnection = slug;
  });
}

/** Stores the time at which the connection was last used successfully. */
export function touchLlmConnection(slug: string): void {
  changeConnection(slug, (connection) => {
    connection.lastUsedAt = Date.now();
  });
}

/**
 * If no existing connection is the default, makes the first one the default. Returns whether `config` changed; the
 * caller has to save it.
 */
export function ensureDefaultLlmConnection(config: StoredConfig): boolean {
  const { llmConnections = [], defaultLlmConnection } = config;
  const [first] = llmConnections;
  if (!first || llmConnections.some(({ slug }) => slug === defaultLlmConnection)) return false;
  config.defaultLlmConnection = first.slug;
  return true;
}

const modelSchema = z.union([z.string(), z.looseObject({ id: z.string(), name: z.string().optional() })]);

/** Returns the connection's own models. Ignores invalid entries, because people edit the file by hand. */
export function getOfferedModels({ models }: LlmConnection): ConnectionModel[] {
  return Array.isArray(models) ? models.filter((model) => modelSchema.safeParse(model).success) : [];
}

/** Checks that the Codex program of this connection exists. */
export function validateCodexPath({ providerType, codexPath }: LlmConnection): { isValid: boolean; error?: string } {
  if (providerType !== 'openai' || !codexPath || existsSync(codexPath)) return { isValid: true };
  const error = `Codex binary not found at path: ${codexPath}. Please verify the path or remove it to use 'codex' from PATH.`;
  return { isValid: false, error };
}

/** Changes a stored connection, or the configuration around it. Returns false if no connection has this slug. */
function changeConnection(slug: string, change: (connection: LlmConnection, config: StoredConfig) => void): boolean {
  const config = loadUndamagedConfig();
  const connection = config?.llmConnections?.find((entry) => entry.slug === slug);
  if (!config || !connection) return false;
  change(connection, config);
  saveConfig(config);
  return true;
}
