import { randomUUID } from 'node:crypto';
import type { AuthRequest } from '@zorva-agent/core';
import * as z from 'zod';
import { optional } from '../../validation/index.ts';

// Some runtimes run the session tools in a process of their own. It only answers the model: what a tool asks of the
// application is read from the call.

const AUTH_TOOLS = {
  source_oauth_trigger: 'oauth',
  source_google_oauth_trigger: 'oauth-google',
  source_slack_oauth_trigger: 'oauth-slack',
  source_microsoft_oauth_trigger: 'oauth-microsoft',
  source_credential_prompt: 'credential',
} as const;

const text = z.string().min(1);
const planSchema = z.object({ planPath: text });
const authSchema = z.object({
  sourceSlug: text,
  mode: z.enum(['bearer', 'basic', 'header', 'query', 'multi-header']).catch('bearer'),
  labels: optional(z.object({ credential: z.string(), username: z.string(), password: z.string() }).partial()),
  description: optional(z.string()),
  hint: optional(z.string()),
});

export type SessionToolRequest = { kind: 'plan'; path: string } | { kind: 'auth'; request: AuthRequest };

/** What a successful call of a session tool asks for; null when that is nothing. */
export function readSessionToolCompletion(
  toolName: string,
  args: unknown,
  session: { id: string; nameOfSource: (slug: string) => string | undefined },
): SessionToolRequest | null {
  if (toolName === 'SubmitPlan') {
    const plan = planSchema.safeParse(args);
    return plan.success ? { kind: 'plan', path: plan.data.planPath } : null;
  }
  const auth = authSchema.safeParse(args);
  if (!auth.success || !isAuthTool(toolName)) return null;
  const { sourceSlug, ...form } = auth.data;
  const source = {
    requestId: randomUUID(),
    sessionId: session.id,
    sourceSlug,
    sourceName: session.nameOfSource(sourceSlug) ?? sourceSlug,
  };
  const type = AUTH_TOOLS[toolName];
  return { kind: 'auth', request: type === 'credential' ? { ...source, type, ...form } : { ...source, type } };
}

function isAuthTool(name: string): name is keyof typeof AUTH_TOOLS {
  return Object.hasOwn(AUTH_TOOLS, name);
}
