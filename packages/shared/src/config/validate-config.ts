/*
 * Checks the application's config.json and the user's preferences.json and reports problems as
 * errors or warnings. Each check hands its file to `validateFile`, which gets the issue to report
 * if the file is missing and a function for the text. The text is first compared with a schema,
 * and then a further function looks for problems that a schema cannot express, such as an id that
 * refers to nothing. Errors make a result invalid, whereas warnings leave it valid.
 */
import { join } from 'node:path';
import * as z from 'zod';
import { CONFIG_DIR } from '../directories/index.ts';
import {
  issuesOf,
  validateFile,
  validateJson,
  type ValidationIssue,
  type ValidationResult,
} from '../validation/index.ts';
import { isValidProviderAuthCombination } from './connection-rules.ts';
import { PROVIDER_TYPES } from './providers.ts';

/**
 * Keys that are not listed, such as `rootPath`, do not cause an error. The time must be a whole
 * number above zero.
 */
const WorkspaceSchema = z.object({
  id: z.string().min(1),
  name: z.string().min(1),
  slug: z.string().optional(),
  createdAt: z.int().positive(),
  sessionId: z.string().optional(),
  iconUrl: z.string().optional(),
});

/**
 * Each field is checked on its own here. Whether `authType` suits `providerType` is decided later,
 * in `findConfigIssues`.
 */
export const LlmConnectionSchema = z.object({
  slug: z.string().min(1),
  // Optional, because a hand-written entry works without a name and a date.
  name: z.string().min(1).optional(),
  providerType: z.enum(PROVIDER_TYPES),
  authType: z.enum([
    'api_key',
    'api_key_with_endpoint',
    'oauth',
    'iam_credentials',
    'bearer_token',
    'service_account_file',
    'environment',
    'none',
  ]),
  // Null is allowed, because removing a value stores null.
  baseUrl: z.string().nullish(),
  models: z.array(z.union([z.string(), z.object({ id: z.string() })])).nullish(),
  defaultModel: z.string().nullish(),
  createdAt: z.number().optional(),
});

/**
 * The two active ids may be null, but their keys must be present. The connections and their
 * default may be left out.
 */
const StoredConfigSchema = z.object({
  workspaces: z.array(WorkspaceSchema),
  activeWorkspaceId: z.string().nullable(),
  activeSessionId: z.string().nullable(),
  llmConnections: z.array(LlmConnectionSchema).optional(),
  defaultLlmConnection: z.string().optional(),
});

/**
 * Every field may be absent, so an empty object is valid, but null is not accepted for any of
 * them.
 */
const UserPreferencesSchema = z.object({
  name: z.string().optional(),
  timezone: z.string().optional(),
  location: z
    .object({ city: z.string().optional(), region: z.string().optional(), country: z.string().optional() })
    .optional(),
  language: z.string().optional(),
  notes: z.string().optional(),
  updatedAt: z.int().nonnegative().optional(),
});

export function validateConfig(): ValidationResult {
  const file = 'config.json';
  // An empty path stands for the file as a whole. A missing configuration is an error, unlike
  // missing preferences.
  const missing = issuesOf(file).error('', 'Config file does not exist', 'Run setup to create initial configuration');
  return validateFile(
    join(CONFIG_DIR, file),
    file,
    missing,
    (text) => validateJson(text, file, StoredConfigSchema, findConfigIssues),
    'Invalid JSON',
  );
}

/** Checks the file in which the user describes themselves to the agents. */
export function validatePreferences(): ValidationResult {
  const file = 'preferences.json';
  const { warning } = issuesOf(file);
  // A missing file, name or time zone gives only a warning, so the preferences stay valid. An
  // empty string counts as not set, just like an absent key.
  return validateFile(
    join(CONFIG_DIR, file),
    file,
    warning('', 'Preferences file does not exist (using defaults)'),
    (text) =>
      validateJson(text, file, UserPreferencesSchema, ({ name, timezone }) => [
        ...(name ? [] : [warning('name', 'User name is not set', 'Setting a name helps personalize agent responses')]),
        ...(timezone
          ? []
          : [warning('timezone', 'Timezone is not set', 'Setting timezone helps with date/time formatting')]),
      ]),
    'Invalid JSON',
  );
}

/**
 * Finds references and combinations that do not fit together. It relies on the types of the
 * schema, so it must only get a configuration that has passed it.
 */
function findConfigIssues(config: z.infer<typeof StoredConfigSchema>): ValidationIssue[] {
  const { workspaces, activeWorkspaceId, llmConnections = [], defaultLlmConnection } = config;
  const { error, warning } = issuesOf('config.json');
  const issues: ValidationIssue[] = [];

  // Null means that no workspace is active, and with an empty list there is nothing to compare
  // with, so neither is reported. With the single workspace "w", the id "x" is an error.
  if (activeWorkspaceId && workspaces.length > 0 && !workspaces.some(({ id }) => id === activeWorkspaceId)) {
    issues.push(
      error(
        'activeWorkspaceId',
        `Active workspace ID '${activeWorkspaceId}' does not exist in workspaces array`,
        'Set activeWorkspaceId to an existing workspace ID or null',
      ),
    );
  }

  // Filled during the loop and used again after it for the default connection. Each slug is looked
  // up before it is added; the other way round, every connection would count as its own duplicate.
  // For the slugs "a", "a" the error is at `llmConnections[1].slug`.
  const slugs = new Set<string>();
  for (const [index, { slug, providerType, authType }] of llmConnections.entries()) {
    const path = `llmConnections[${index}]`;
    if (slugs.has(slug)) {
      issues.push(
        error(`${path}.slug`, `Duplicate connection slug '${slug}'`, 'Each connection must have a unique slug'),
      );
    }
    slugs.add(slug);
    // Checked for a duplicate too, so one connection can give both an error and a warning.
    if (!isValidProviderAuthCombination(providerType, authType)) {
      issues.push(
        warning(
          path,
          `Invalid provider/auth combination: providerType='${providerType}' with authType='${authType}'`,
          'Check supported auth types for this provider',
        ),
      );
    }
  }

  // Tests `config.llmConnections` and not the local variable, which is an empty array if the key
  // is absent. A default without that key is therefore accepted, while a default beside an empty
  // list gives a warning.
  if (config.llmConnections && defaultLlmConnection && !slugs.has(defaultLlmConnection)) {
    issues.push(
      warning(
        'defaultLlmConnection',
        `Default LLM connection '${defaultLlmConnection}' does not exist in llmConnections array`,
        'Set defaultLlmConnection to an existing connection slug',
      ),
    );
  }
  return issues;
}
