import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { atomicWriteFileSync, createLogger, cutText, ensureFolder, firstFreeName } from '../utils/index.ts';

const log = createLogger('mcp');

/** In tokens. A token has about four characters. */
const TOKEN_LIMIT = 15_000;
const MAX_SUMMARIZATION_INPUT = 100_000;

const LONG_RESPONSES_DIR = 'long_responses';

/** A tool's answer, with the call that it belongs to. */
export interface ToolResponse {
  text: string;
  sessionPath: string;
  context: ToolContext;
  /** Sends the prompt to a small model. Returns null if that fails. */
  summarize?: (prompt: string) => Promise<string | null>;
  /** Whether the model has the tool `transform_data`. Only the Claude runtime offers it. */
  hasTransformData?: boolean;
}

export interface ToolContext {
  toolName: string;
  /** The path of the API endpoint. */
  path?: string;
  input?: unknown;
  /** The purpose of the call, as the model describes it. */
  intent?: string;
  userRequest?: string;
}

/**
 * Replaces an answer that is too long for the model's context. Saves the whole answer, and returns its path with a
 * summary or the beginning. Returns null if the answer is short enough.
 */
export async function handleLargeResponse(response: ToolResponse): Promise<string | null> {
  const { text, context, hasTransformData } = response;
  const tokens = Math.ceil(text.length / 4);
  if (tokens <= TOKEN_LIMIT) return null;
  log.debug(`${context.toolName} answered with ${text.length} characters, ~${tokens} tokens`);

  const path = saveLargeResponse(response);
  const reference = path
    ? [
        `Full data saved to: ${join(response.sessionPath, path)}`,
        '- Use Read/Grep to access specific content',
        ...(hasTransformData ? [`- Use transform_data with inputFiles: ["${path}"] for data analysis`] : []),
        '',
      ]
    : [];
  const summary = path && tokens <= MAX_SUMMARIZATION_INPUT ? await summarizeResponse(response) : null;
  const lines = summary
    ? [`[Large response (~${tokens} tokens) summarized]`, '', ...reference, summary]
    : [`[Response too large (~${tokens} tokens)]`, '', ...reference, 'Preview:', `${cutText(text, 2000)}...`];
  return lines.join('\n');
}

/** Returns the path of the new file relative to the session's folder, or null if the file cannot be written. */
function saveLargeResponse({ text, sessionPath, context: { toolName, path = '' } }: ToolResponse): string | null {
  const time = new Date().toISOString().replace(/[:.]/g, '-').slice(0, 23);
  const label = path.replace(/[^a-z\d]/gi, '_').slice(0, 30);
  const name = `${time}_${toolName.replace(/[^\w.-]/g, '_')}_${label}`;
  try {
    const folder = ensureFolder(join(sessionPath, LONG_RESPONSES_DIR));
    // Chooses a free name, because simultaneous calls may end in the same millisecond.
    const file = `${firstFreeName(name, (taken) => existsSync(join(folder, `${taken}.txt`)))}.txt`;
    atomicWriteFileSync(join(folder, file), text);
    return `${LONG_RESPONSES_DIR}/${file}`;
  } catch (error) {
    log.debug('Failed to save a long answer:', error);
    return null;
  }
}

async function summarizeResponse({ text, context, summarize }: ToolResponse): Promise<string | null> {
  try {
    return (await summarize?.(buildSummarizationPrompt(text, context))) ?? null;
  } catch (error) {
    log.debug('Failed to sum up a long answer:', error);
    return null;
  }
}

function buildSummarizationPrompt(text: string, { toolName, path, input, intent, userRequest }: ToolContext): string {
  return [
    'You are summarizing a tool result that was too large to fit in context.',
    '',
    `Tool: ${toolName}`,
    path ? `Endpoint: ${path}` : '',
    input === undefined ? 'No specific parameters provided.' : `Request parameters: ${JSON.stringify(input)}`,
    '',
    ...(intent
      ? [`The AI assistant's goal: "${cutText(intent, 500)}"`]
      : userRequest
        ? [`User's original request: "${cutText(userRequest, 300)}"`]
        : []),
    '',
    '',
    'Your task:',
    '1. Extract the MOST RELEVANT information based on the stated goal or request above',
    '2. Preserve key data points, IDs, URLs, and actionable information that relate to the goal',
    '3. Summarize long text content but keep essential details needed to complete the task',
    '4. Format the output cleanly for the AI assistant to use',
    '',
    'Tool result to summarize:',
    text,
    '',
    'Provide a concise but comprehensive summary that captures the essential information needed to accomplish the stated goal.',
  ].join('\n');
}
