import { join } from 'node:path';
import { isRecord } from '@zorva-agent/core/utils';
import { CONFIG_DIR } from '../../directories/index.ts';
import { FEATURE_FLAGS } from '../../feature-flags/index.ts';
import { readJsonFileSync, toJson } from '../../utils/index.ts';
import { stripMetadataFromResponse, withoutRepetition } from './answer.ts';
import { captureApiError } from './api-errors.ts';
import { parseFields } from './fields.ts';
import { addMetadataToAllTools, injectMetadataIntoHistory, type KeepLabels } from './labels.ts';
import { onModelRequest } from './loading-skills.ts';
import { debugLog, kindOf } from './log.ts';
import { logRequest, logResponse } from './request-log.ts';
import { loadSkillNames } from './skill-names.ts';
import { toolMetadataStore } from './tool-metadata.ts';

export interface InterceptedRun {
  /** The address of the model's provider. */
  baseUrl: string;
  /** The folder in which the labels of tool calls are stored. Without it they are dropped. */
  sessionDir?: string;
  /** The id under which failures are recorded. Without it they are not recorded. */
  runId?: string;
  /** Writes requests and responses to the debug log. */
  isLogged?: boolean;
}

/** In seconds. If the provider asks for a longer pause, the request fails at once. */
const LONGEST_WAIT_S = 60;

/**
 * Returns a `fetch` that asks the model to label its tool calls, and removes the labels from its answers. Other
 * requests are sent unchanged. An error in this code can lose labels, but never a request.
 */
export function interceptFetch(send: typeof fetch, run: InterceptedRun): typeof fetch {
  const { sessionDir, runId, isLogged } = run;
  const keepLabels: KeepLabels = async (toolUseId, metadata) => {
    if (sessionDir) await attempt('store labels', () => toolMetadataStore.set(toolUseId, metadata, sessionDir));
  };

  return async (target, init) => {
    const url = target instanceof Request ? target.url : String(target);
    // The runtime sends this request when it starts, to open a connection early. It is dropped, because the runtime can
    // start before the user sends a message, and the provider must not notice that.
    if (init?.method === 'HEAD' && url === run.baseUrl) return new Response();
    if (init?.method?.toUpperCase() !== 'POST' || !isApiMessagesUrl(url, run.baseUrl)) return send(target, init);
    onModelRequest(init.body);
    const start = Date.now();
    const request = rewriteRequest(init, sessionDir);
    if (isLogged) logRequest(url, request);
    const response = await send(target, request);
    const milliseconds = Date.now() - start;
    debugLog(`The model's provider answered ${response.status} after ${milliseconds} ms`);
    if (isLogged) await attempt('log an answer', () => logResponse(url, response, milliseconds));
    if (response.ok)
      return stripMetadataFromResponse(response, keepLabels, sessionDir ? loadSkillNames(sessionDir) : undefined);
    if (runId) await attempt('record a failure', () => captureApiError(runId, response.clone(), init.headers));
    return isWorthRepeating(response) ? response : withoutRepetition(response);
  };
}

/**
 * Returns false for a refused key and for a provider that asks for a long pause. Otherwise the runtime would repeat the
 * request, perhaps for hours, before the user sees the error.
 */
function isWorthRepeating({ status, headers }: Response): boolean {
  if (status === 401 || status === 403) return false;
  return !(Number(headers.get('retry-after')) > LONGEST_WAIT_S);
}

/** Compares the whole address, because paths of tool servers can have the same ending. */
export function isApiMessagesUrl(url: string, baseUrl: string): boolean {
  const endpoint = `${baseUrl.replace(/\/$/, '')}/v1/messages`;
  if (!URL.canParse(url) || !URL.canParse(endpoint)) return false;
  const { origin, pathname } = new URL(url);
  return origin + pathname === new URL(endpoint).href;
}

const FAST_MODE_MODEL = 'claude-opus-4-6';
const FAST_MODE_BETA = 'fast-mode-2026-02-01';

function rewriteRequest(init: RequestInit, sessionDir: string | undefined): RequestInit {
  const request = typeof init.body === 'string' ? parseFields(init.body) : undefined;
  if (!request) return init;
  try {
    const headers = new Headers(init.headers);
    headers.delete('content-length');
    addMetadataToAllTools(request, isRichToolDescriptionsEnabled());
    if (sessionDir) injectMetadataIntoHistory(request, toolMetadataStore.getAll(sessionDir));
    if (FEATURE_FLAGS.fastMode && request.model === FAST_MODE_MODEL) {
      request.speed = 'fast';
      headers.append('anthropic-beta', FAST_MODE_BETA);
    }
    return { ...init, headers, body: toJson(request) };
  } catch (error) {
    debugLog(`Could not rewrite a request: ${kindOf(error)}`);
    return init;
  }
}

/** Reads the setting for every request, because the user may change it while the agent runs. */
function isRichToolDescriptionsEnabled(): boolean {
  try {
    const config = readJsonFileSync(join(CONFIG_DIR, 'config.json'));
    return !isRecord(config) || config.richToolDescriptions !== false;
  } catch {
    return true; // the default without a configuration
  }
}

async function attempt(what: string, operation: () => Promise<void>): Promise<void> {
  try {
    await operation();
  } catch (error) {
    debugLog(`Could not ${what}: ${kindOf(error)}`);
  }
}
