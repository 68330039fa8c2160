import { randomInt } from 'node:crypto';
import type { AuthRequest, FolderSourceConfig } from '@zorva-agent/core';
import * as z from 'zod';

/** What the tools for sources need of a session. */
export interface SourceToolContext {
  sessionId: string;
  workspacePath: string;
  callbacks: { onAuthRequest(request: AuthRequest): void };
}

export const signInInput = z.object({ sourceSlug: z.string().describe('The slug of the source to authenticate') });

/** What requests of all kinds have. */
export function beginRequest(idPrefix: string, { sessionId }: SourceToolContext, { slug, name }: FolderSourceConfig) {
  const requestId = `${idPrefix}-${Date.now()}-${randomInt(36 ** 6).toString(36)}`;
  return { requestId, sessionId, sourceSlug: slug, sourceName: name };
}
