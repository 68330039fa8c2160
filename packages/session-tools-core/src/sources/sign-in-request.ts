import { randomInt } from 'node:crypto';
import type { AuthRequest, FolderSourceConfig, LoadedSource } from '@zorva-agent/core';
import { AUTH_TOOLS, getAuthToolName } from '@zorva-agent/shared/auth';
import { getServerAddress } from '@zorva-agent/shared/sources';
import * as z from 'zod';

/** What the source tools need from a session. */
export interface SourceToolContext {
  sessionId: string;
  workspacePath: string;
  callbacks: { onAuthRequest(request: AuthRequest): void };
}

export const signInInput = z.object({ sourceSlug: z.string().describe('The slug of the source to authenticate') });

/** Creates the fields that all kinds of sign-in requests have. */
export function beginRequest(idPrefix: string, { sessionId }: SourceToolContext, config: FolderSourceConfig) {
  const { slug, name } = config;
  const requestId = `${idPrefix}-${Date.now()}-${randomInt(36 ** 6).toString(36)}`;
  return { requestId, sessionId, sourceSlug: slug, sourceName: name, sourceUrl: getServerAddress(config) };
}

/**
 * Returns a line that tells the agent which tool signs in to the source. Returns null for a source that needs no
 * sign-in.
 */
export function nameWayIn(source: LoadedSource): string | null {
  const tool = getAuthToolName(source);
  return tool && `  Use ${tool} to ${tool === AUTH_TOOLS.credential ? 'enter credentials' : 'authenticate'}`;
}
