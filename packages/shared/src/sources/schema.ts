/*
 * Checks a source's configuration at run time and turns loosely written values into typed ones.
 * The schemas for the three kinds of connection are combined into one object schema, whose last
 * check demands the block that `type` names. Loading parses with it twice: first to find the
 * top-level fields with faults and drop them, then to decide whether the rest is a usable source.
 * So the path of an issue matters as much as the issue itself.
 */
import {
  type ApiSourceConfig,
  type LocalSourceConfig,
  SOURCE_TYPES,
  type SourceCardDefinition,
  type SourceType,
} from '@zorva-agent/core';
import * as z from 'zod';
import { EntityColorSchema } from '../colors/schema.ts';
import { writtenFlag, writtenText, writtenTexts, writtenWord } from '../validation/index.ts';

// The schema of a source's configuration file. Unknown fields are accepted and kept.

const text = z.string().min(1);
/**
 * Numbers become strings, so `['-p', 3000]` gives `['-p', '3000']`. One unreadable item makes the
 * whole list invalid.
 */
const texts = z.array(writtenText);
const time = z.int().min(0);
/**
 * The protocol check is needed because `localhost:3000` parses as a URL with the scheme
 * "localhost".
 */
const webAddress = z.url({ protocol: /^https?$/ });

/**
 * Without `transport`, the block counts as a web server and needs `url` and `authType`; loading
 * fills in "none" for the latter before it parses. A `url` that is present has to be valid even
 * for stdio.
 */
export const McpSourceConfigSchema = z
  .looseObject({
    transport: writtenWord(['http', 'sse', 'stdio']).optional(),
    url: webAddress.optional(),
    authType: writtenWord(['oauth', 'bearer', 'none']).optional(),
    clientId: z.string().optional(),
    command: z.string().optional(),
    args: texts.optional(),
    env: writtenTexts.optional(),
  })
  .refine(
    ({ transport, url, authType, command }) => (transport === 'stdio' ? command : url && authType),
    'MCP config requires either (url + authType) for HTTP/SSE or (command) for stdio transport',
  );

/** The fields of an API that are used only for signing in and for testing the connection. */
export const ApiSignInSchema = z.looseObject({
  testEndpoint: z
    .looseObject({
      method: z.enum(['GET', 'POST']),
      path: z.string(),
      body: z.record(z.string(), z.unknown()).optional(),
      headers: writtenTexts.optional(),
    })
    .optional(),
  googleService: z.enum(['gmail', 'calendar', 'drive', 'docs', 'sheets']).optional(),
  googleScopes: texts.optional(),
  googleOAuthClientId: z.string().optional(),
  googleOAuthClientSecret: z.string().optional(),
  slackService: z.enum(['messaging', 'channels', 'users', 'files', 'full']).optional(),
  slackUserScopes: texts.optional(),
  microsoftService: z.enum(['outlook', 'microsoft-calendar', 'onedrive', 'teams', 'sharepoint']).optional(),
  microsoftScopes: texts.optional(),
});

/**
 * Loading removes faulty sign-in fields beforehand. A fault in a field added here makes the whole
 * block invalid. "header" does not require `headerName`.
 */
export const ApiSourceConfigSchema: z.ZodType<ApiSourceConfig> = ApiSignInSchema.extend({
  baseUrl: webAddress,
  authType: writtenWord(['bearer', 'header', 'query', 'basic', 'none']),
  headerName: z.string().optional(),
  headerNames: texts.optional(),
  queryParam: z.string().optional(),
  authScheme: z.string().optional(),
  defaultHeaders: writtenTexts.optional(),
});

export const LocalSourceConfigSchema: z.ZodType<LocalSourceConfig> = z.looseObject({
  path: text,
  format: z.string().optional(),
});

/**
 * Loading drops the whole `cards` list if one card has a fault, because the issue's path starts
 * with `cards`.
 */
export const SourceCardDefinitionSchema: z.ZodType<SourceCardDefinition> = z.looseObject({
  type: text,
  label: text,
  icon: text,
  actions: z.array(
    z.looseObject({
      label: text,
      variant: z.enum(['primary', 'secondary']),
      handler: z.discriminatedUnion('type', [
        z.looseObject({ type: z.literal('api'), method: z.string(), path: z.string() }),
        z.looseObject({ type: z.literal('mcp'), tool: z.string() }),
        z.looseObject({ type: z.literal('copy') }),
        z.looseObject({ type: z.literal('open'), urlTemplate: z.string() }),
      ]),
    }),
  ),
});

/**
 * Each block is optional, but one that is present is checked even if `type` names another.
 * `satisfies` reports a source type without a block and keeps the precise type of each schema.
 */
const blocks = {
  mcp: McpSourceConfigSchema.optional(),
  api: ApiSourceConfigSchema.optional(),
  local: LocalSourceConfigSchema.optional(),
} satisfies Record<SourceType, z.ZodType>;
/**
 * Ignores capitals, so "API" becomes "api" and can serve as the key of its block.
 */
export const SourceTypeSchema = writtenWord(SOURCE_TYPES);

/**
 * Takes the rule for the slug as an argument. Loading accepts any folder name as the slug, while a new source must have
 * a valid slug.
 */
const sourceConfigSchema = (slug: z.ZodString) =>
  z
    .looseObject({
      id: text,
      name: text,
      slug,
      enabled: writtenFlag,
      provider: text,
      type: SourceTypeSchema,
      ...blocks,
      icon: z.string().optional(),
      tagline: z.string().optional(),
      brand: z.looseObject({ color: EntityColorSchema.optional() }).optional(),
      cards: z.array(SourceCardDefinitionSchema).optional(),
      isAuthenticated: z.boolean().optional(),
      connectionStatus: z.enum(['connected', 'needs_auth', 'failed', 'untested', 'local_disabled']).optional(),
      connectionError: z.string().optional(),
      lastTestedAt: time.optional(),
      createdAt: time.optional(),
      updatedAt: time.optional(),
    })
    .refine((config) => config[config.type], 'Config must include type-specific configuration (mcp, api, or local)');

/**
 * Also used when saving, to check the old file.
 */
export const LoadedSourceConfigSchema = sourceConfigSchema(z.string());

/**
 * Accepts "linear-2", but not "../linear" or an empty slug.
 */
export const FolderSourceConfigSchema = sourceConfigSchema(
  z.string().regex(/^[a-z0-9-]+$/, 'Slug must be lowercase alphanumeric with hyphens'),
);
