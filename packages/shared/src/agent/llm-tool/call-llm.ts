import type { ConnectionModel } from '@zorva-agent/core';
import { reasonOf } from '@zorva-agent/core/utils';
import { getModelDisplayName, getModelShortName, MODEL_REGISTRY } from '../../config/index.ts';
import type { LlmQuery } from '../backend/types.ts';
import { imageTypeOf, loadAttachments } from './attachments.ts';
import { checkOptions, OUTPUT_FORMATS, type CallLlmInput } from './input.ts';
import { askMessagesApi, type ApiAccess, type PreparedCall } from './messages-api.ts';

export const EMPTY_ANSWER = '(Model returned empty response)';

/** The models that a call may use, and the way to send requests to them. */
export interface LlmRoute {
  models: readonly ConnectionModel[];
  smallModel: string;
  sender: ({ kind: 'api' } & ApiAccess) | BackendSender;
  /** Relative paths in a call start in this folder. */
  folder?: string;
}

/** Sends the request through the agent's runtime, which accepts only text and cannot enable thinking. */
interface BackendSender {
  kind: 'backend';
  backendName: 'Claude' | 'Codex' | 'Copilot';
  queryLlm(query: LlmQuery): Promise<{ text: string }>;
}

/** Returns one answer of a second model. Throws an error that tells the calling model what to change. */
export async function callLlm(input: CallLlmInput, route: LlmRoute, signal: AbortSignal) {
  const { sender } = route;
  const { attachments = [], prompt, outputFormat, outputSchema } = input;
  checkOptions(input);
  const model = chooseModel(input.model, route);
  if (sender.kind === 'backend') refuseBeyondText(input, sender);
  if (input.thinking && /haiku/i.test(model)) {
    throw new Error('Extended thinking not supported on Haiku.\n\nUse a Sonnet or Opus model for thinking mode.');
  }
  const call: PreparedCall = {
    ...input,
    model,
    content: [
      ...(await loadAttachments(attachments, route.folder ?? process.cwd(), signal)),
      { type: 'text', text: prompt },
    ],
    outputSchema: outputSchema ?? (outputFormat && OUTPUT_FORMATS[outputFormat]),
  };
  const text = await (sender.kind === 'api' ? askMessagesApi(call, sender, signal) : askBackend(call, sender, signal));
  return { text, model };
}

function chooseModel(name: string | undefined, { models, smallModel, sender }: LlmRoute): string {
  if (!name) return smallModel;
  const found = findModel(name, models);
  if (found) return found;
  // Codex and Copilot support more models than the connection lists, so they get any other name unchanged. Only the
  // name of a Claude model is replaced by the small model. The calling model may have found this name in the tool's
  // description.
  if (sender.kind === 'backend' && sender.backendName !== 'Claude') {
    const isForeign = findModel(
      name,
      MODEL_REGISTRY.filter(({ provider }) => provider === 'anthropic'),
    );
    return isForeign ? smallModel : (findModel(name, MODEL_REGISTRY) ?? name);
  }
  const list = models.map(namesOf).map(({ id, shortName }) => `  - ${id} (${shortName})`);
  throw new Error(`Unknown model: "${name}"\n\nAvailable models:\n${list.join('\n')}`);
}

function findModel(name: string, models: readonly ConnectionModel[]): string | undefined {
  const wanted = name.toLowerCase();
  const known = models.map(namesOf);
  const findBy = (field: 'id' | 'shortName' | 'name') => known.find((model) => model[field].toLowerCase() === wanted);
  // Also finds an id by one of its parts, for example "haiku" in a gateway's "vendor/claude-haiku-4.5".
  const byWord = known.find(({ id }) => id.toLowerCase().split(/[-/]/).includes(wanted));
  return (findBy('id') ?? findBy('shortName') ?? findBy('name') ?? byWord)?.id;
}

function namesOf(model: ConnectionModel) {
  const { id, shortName, name }: Exclude<ConnectionModel, string> = typeof model === 'string' ? { id: model } : model;
  return { id, shortName: shortName ?? getModelShortName(id), name: name ?? getModelDisplayName(id) };
}

function refuseBeyondText({ thinking, attachments = [] }: CallLlmInput, { backendName }: BackendSender): void {
  const isClaude = backendName === 'Claude';
  if (thinking) {
    throw new Error(
      isClaude
        ? 'Extended thinking requires an Anthropic API key.\n\nYou are using OAuth authentication, which supports basic call_llm features but not extended thinking.\n\nOptions:\n1. Add an Anthropic API key in Settings for full features\n2. Remove thinking=true to use basic mode'
        : `Extended thinking is not supported in ${backendName} mode.\n\nRemove thinking=true to use basic mode.`,
    );
  }
  const image = attachments.findIndex(imageTypeOf);
  if (image < 0) return;
  throw new Error(
    isClaude
      ? 'Image attachments require an Anthropic API key.\n\nOAuth mode only supports text file attachments.\n\nOptions:\n1. Add an Anthropic API key in Settings\n2. Remove image attachments and describe the image content in the prompt'
      : `Attachment ${image + 1}: Image attachments are not supported in ${backendName} mode. Use text files only.`,
  );
}

async function askBackend(call: PreparedCall, sender: BackendSender, signal: AbortSignal): Promise<string> {
  const { content, model, maxTokens, temperature, outputSchema } = call;
  const instruction =
    outputSchema &&
    `You MUST respond with valid JSON matching this schema:\n${JSON.stringify(outputSchema, null, 2)}\n\nRespond with ONLY the JSON object, no other text or markdown formatting.`;
  const systemPrompt = [call.systemPrompt, instruction].filter(Boolean).join('\n\n') || undefined;
  const prompt = content.flatMap((block) => (block.type === 'text' ? [block.text] : [])).join('\n\n');
  try {
    return (await sender.queryLlm({ prompt, systemPrompt, model, maxTokens, temperature, signal })).text;
  } catch (cause) {
    throw new Error(`call_llm failed: ${reasonOf(cause)}`, { cause });
  }
}
