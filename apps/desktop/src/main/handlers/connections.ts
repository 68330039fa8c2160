/*
 * Answers requests about model connections: listing, setting up, saving, deleting, choosing the
 * default and testing. The schemas tidy the typed values as well as checking them, so the
 * functions behind the handlers get trimmed keys and completed addresses. Requests that change
 * something run through `changing`, which keeps the workspaces in step with the default connection
 * and then informs the windows. The tests and the refresh of models use `asOutcome` directly, so
 * nothing is broadcast from here for them.
 */
import type { LlmConnection } from '@zorva-agent/core';
import {
  deleteLlmConnection,
  getDefaultLlmConnection,
  getLlmConnection,
  getLlmConnections,
  setDefaultLlmConnection,
  LlmConnectionSchema,
} from '@zorva-agent/shared/config';
import { getCredentialManager } from '@zorva-agent/shared/credentials';
import { completeAddress } from '@zorva-agent/shared/utils';
import * as z from 'zod';
import { IPC_CHANNELS } from '../../shared/channels.ts';
import type { LlmConnectionSetup } from '../../shared/records.ts';
import { testMessagesEndpoint, testModelsEndpoint, testStoredConnection } from '../connections/connection-tests.ts';
import { refreshModels } from '../connections/model-discovery.ts';
import { saveConnection, setUpConnection } from '../connections/setup.ts';
import { followDefaultConnection } from '../connections/workspace-models.ts';
import { type FieldsOf, taking, text, texts } from './arguments.ts';
import { asOutcome } from './replies.ts';
import type { Handlers, Services } from './types.ts';

const trimmed = text.trim();
/**
 * Trims before completing, so that spaces around a pasted address do not end up inside the
 * completed one.
 */
const address = trimmed.transform(completeAddress);

/**
 * `nullish` lets both null and a missing field through, and set-up treats them differently: a
 * missing default model means the template's, while null means none.
 */
const setupSchema = z.object({
  slug: text,
  credential: trimmed.optional(),
  baseUrl: address.nullish(),
  defaultModel: text.nullish(),
  models: texts.nullish(),
} satisfies FieldsOf<LlmConnectionSetup>);

/** The field `type` has no schema here, because only files from older versions contain it, and no page changes it. */
const connectionSchema = z.object({
  ...LlmConnectionSchema.shape,
  name: text,
  baseUrl: address.nullish(),
  models: z.array(z.union([text, z.looseObject({ id: text })])).nullish(),
  codexPath: text.nullish(),
  awsRegion: text.nullish(),
  gcpProjectId: text.nullish(),
  gcpRegion: text.nullish(),
  createdAt: z.number().default(() => Date.now()),
  lastUsedAt: z.number().nullish(),
} satisfies FieldsOf<Omit<LlmConnection, 'type'>>);

/**
 * Blank entries are dropped after trimming, so `[' a ', ' ']` becomes `['a']`. A missing list
 * becomes an empty one, so the connection tests need not handle undefined.
 */
const modelIds = z
  .array(trimmed)
  .default([])
  .transform((ids) => ids.filter(Boolean));

export function connectionHandlers({ windows }: Services) {
  // Informs the windows after every change. The watcher of the configuration file would not report a new default
  // connection or a new key.
  const changing = (label: string, change: () => void | Promise<void>) =>
    asOutcome(label, async () => {
      // Must be read before the change, since the comparison afterwards is what shows that
      // workspaces without a connection of their own have moved to another one. If the change
      // throws, the remaining steps are skipped and no window is informed.
      const oldDefault = getDefaultLlmConnection();
      await change();
      if (getDefaultLlmConnection() !== oldDefault) followDefaultConnection();
      windows.broadcastToAll(IPC_CHANNELS.LLM_CONNECTIONS_CHANGED);
      windows.broadcastToAll(IPC_CHANNELS.SETTINGS_CHANGED);
    });

  return {
    [IPC_CHANNELS.LLM_CONNECTION_LIST]: getLlmConnections,
    // The sign-in checks run side by side, and `Promise.all` keeps the order of the stored list.
    // One rejected check would fail the whole answer.
    [IPC_CHANNELS.LLM_CONNECTION_LIST_WITH_STATUS]: () => {
      const defaultSlug = getDefaultLlmConnection();
      return Promise.all(
        getLlmConnections().map(async (connection) => ({
          ...connection,
          isAuthenticated: await getCredentialManager().canSignIn(connection),
          isDefault: connection.slug === defaultSlug,
        })),
      );
    },
    [IPC_CHANNELS.LLM_CONNECTION_GET]: taking([text], (_, slug) => getLlmConnection(slug)),

    [IPC_CHANNELS.SETUP_LLM_CONNECTION]: taking([setupSchema], (_, setup) =>
      changing('Failed to setup LLM connection', () => setUpConnection(setup)),
    ),
    [IPC_CHANNELS.LLM_CONNECTION_SAVE]: taking([connectionSchema], (_, connection) =>
      changing('Failed to save LLM connection', () => saveConnection(connection)),
    ),
    [IPC_CHANNELS.LLM_CONNECTION_DELETE]: taking([text], (_, slug) =>
      changing('Failed to delete LLM connection', async () => {
        // Throwing turns the false result into a failed answer, and leaves the credentials of an
        // unknown slug alone.
        if (!deleteLlmConnection(slug)) throw new Error('Connection not found');
        // Workspaces that used the deleted connection now use the default one, which may not offer their model.
        followDefaultConnection();
        // Awaited, so that the page does not report success while the key still exists.
        await getCredentialManager().deleteLlmCredentials(slug);
      }),
    ),
    [IPC_CHANNELS.LLM_CONNECTION_SET_DEFAULT]: taking([text], (_, slug) =>
      changing('Failed to set default LLM connection', () => {
        // As with deleting, an unknown slug must not be reported as a success.
        if (!setDefaultLlmConnection(slug)) throw new Error('Connection not found');
      }),
    ),

    [IPC_CHANNELS.SETTINGS_TEST_API_CONNECTION]: taking([trimmed, address.optional(), modelIds], (_, ...typed) =>
      asOutcome('The connection test failed', () => testMessagesEndpoint(...typed)),
    ),
    [IPC_CHANNELS.SETTINGS_TEST_OPENAI_CONNECTION]: taking([trimmed, address.optional(), modelIds], (_, ...typed) =>
      asOutcome('The connection test failed', () => testModelsEndpoint(...typed)),
    ),
    [IPC_CHANNELS.LLM_CONNECTION_TEST]: taking([text], (_, slug) =>
      asOutcome(`The test of connection ${slug} failed`, () => testStoredConnection(slug)),
    ),
    [IPC_CHANNELS.LLM_CONNECTION_REFRESH_MODELS]: taking([text], (_, slug) =>
      asOutcome(`Failed to refresh models for ${slug}`, () => refreshModels(slug)),
    ),
  } satisfies Partial<Handlers>;
}
