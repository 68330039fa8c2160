/*
 * Builds an in-process tool server through which the model passes a plan or a sign-in request to
 * the application. A tool call goes to handOver, which has readSessionToolCompletion turn the name
 * and input into a plan path or an auth request, schedules the matching callback, and returns a
 * text saying that the user is awaited. The session and the callbacks given to createSessionTools
 * are shared by the tools.
 */
import { statSync } from 'node:fs';
import * as z from 'zod';
import { loadSource } from '../../sources/index.ts';
import type { SessionToolCallbacks, ToolServer } from '../backend/types.ts';
import { readSessionToolCompletion } from '../core/session-tool-completion.ts';

// The tools by which the model hands over to the user. The session ends its turn when one is called.

const sourceSlug = z.string().describe('The slug of the source');
const text = z.string().optional();

const TOOLS: { name: string; description: string; input: z.ZodRawShape }[] = [
  {
    name: 'SubmitPlan',
    description: 'Shows the user a plan that you have written to a Markdown file, and waits for the answer.',
    input: { planPath: z.string().describe('The absolute path of the file') },
  },
  {
    name: 'source_oauth_trigger',
    description: 'Asks the user to sign in to an MCP server with OAuth.',
    input: { sourceSlug },
  },
  ...['google', 'slack', 'microsoft'].map((provider) => ({
    name: `source_${provider}_oauth_trigger`,
    description: `Asks the user to sign in to a source with the provider "${provider}".`,
    input: { sourceSlug },
  })),
  {
    name: 'source_credential_prompt',
    description: 'Asks the user for a key, a token or a password of a source. You do not get to see it.',
    input: {
      sourceSlug,
      mode: z.enum(['bearer', 'basic', 'header', 'query']),
      labels: z.object({ credential: text, username: text, password: text }).optional(),
      description: text,
      hint: text.describe('Where to find it'),
    },
  },
];

/** For one run of a runtime that takes tools from this process. */
export async function createSessionTools(
  session: { id: string; workspaceRootPath: string },
  callbacks: Pick<SessionToolCallbacks, 'onPlanSubmitted' | 'onAuthRequest'>,
): Promise<ToolServer> {
  // Imported here and not at the top, so that loading this module does not load the SDK.
  const { createSdkMcpServer, tool } = await import('@anthropic-ai/claude-agent-sdk');
  const nameOfSource = (slug: string) => {
    const source = loadSource(session.workspaceRootPath, slug);
    if (!source) throw new Error(`Source '${slug}' not found.`);
    return source.config.name;
  };
  const handOver = (name: string, input: unknown): string => {
    const asked = readSessionToolCompletion(name, input, { id: session.id, nameOfSource });
    // A throw in handOver rejects the async handler before a callback is scheduled, so the user is
    // not asked anything.
    if (!asked) throw new Error(`${name} was called without what it needs.`);
    if (asked.kind === 'auth') {
      afterAnswer(() => callbacks.onAuthRequest(asked.request));
      return `Authentication requested for '${asked.request.sourceName}'. Waiting for user input.`;
    }
    // With throwIfNoEntry off, a missing path gives undefined instead of throwing. A folder fails
    // isFile(), so both cases get the message that tells the model to write the file first.
    if (!statSync(asked.path, { throwIfNoEntry: false })?.isFile()) {
      throw new Error(`Plan file not found at ${asked.path}. Please write the plan file first using the Write tool.`);
    }
    afterAnswer(() => callbacks.onPlanSubmitted(asked.path));
    return 'Plan submitted for review. Waiting for user feedback.';
  };
  const tools = TOOLS.map(({ name, description, input }) =>
    tool(name, description, input, async (given) => ({ content: [{ type: 'text', text: handOver(name, given) }] })),
  );
  return createSdkMcpServer({ name: 'session', version: '1.0.0', tools });
}

/** The session stops the model: of a call without an answer, it would know later that it has failed. */
function afterAnswer(tell: () => void): void {
  // setImmediate waits until pending promise callbacks have run, so the handler has already
  // resolved with its text when the callback starts. A direct call would run it before handOver
  // returns.
  setImmediate(tell);
}
