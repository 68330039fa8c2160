import type { AgentProvider, ModelDefinition } from '@zorva-agent/core';
import { capitalize } from '@zorva-agent/core/utils';

// The pages import this module too, so it must not use Node functions.

/** The models that the application knows without asking a provider. */
export const MODEL_REGISTRY: readonly Readonly<ModelDefinition>[] = [
  {
    id: 'claude-opus-4-6',
    name: 'Opus 4.6',
    shortName: 'Opus',
    description: 'Most capable for complex work',
    provider: 'anthropic',
    contextWindow: 200_000,
  },
  {
    id: 'claude-opus-4-5-20251101',
    name: 'Opus 4.5',
    shortName: 'Opus 4.5',
    description: 'Previous generation flagship model',
    provider: 'anthropic',
    contextWindow: 200_000,
  },
  {
    id: 'claude-sonnet-4-5-20250929',
    name: 'Sonnet 4.5',
    shortName: 'Sonnet',
    description: 'Best for everyday tasks',
    provider: 'anthropic',
    contextWindow: 200_000,
  },
  {
    id: 'claude-haiku-4-5-20251001',
    name: 'Haiku 4.5',
    shortName: 'Haiku',
    description: 'Fastest for quick answers',
    provider: 'anthropic',
    contextWindow: 200_000,
  },
  {
    id: 'gpt-5.3-codex',
    name: 'GPT-5.3 Codex',
    shortName: 'Codex',
    description: 'OpenAI reasoning model',
    provider: 'openai',
    contextWindow: 256_000,
  },
  {
    id: 'gpt-5.1-codex-mini',
    name: 'GPT-5.1 Codex Mini',
    shortName: 'Codex Mini',
    description: 'Fast OpenAI model',
    provider: 'openai',
    contextWindow: 128_000,
  },
];

export const ANTHROPIC_MODELS = getModelsByProvider('anthropic');
export const OPENAI_MODELS = getModelsByProvider('openai');
/** Empty, because the provider returns a different list for each account. */
export const COPILOT_MODELS = getModelsByProvider('copilot');
export const MODELS = ANTHROPIC_MODELS;

export const DEFAULT_MODEL = getModelIdByShortName('Opus');
export const DEFAULT_CODEX_MODEL = getModelIdByShortName('Codex');
export const DEFAULT_COPILOT_MODEL = COPILOT_MODELS[0]?.id;

export function getModelsByProvider(provider: AgentProvider): readonly Readonly<ModelDefinition>[] {
  return MODEL_REGISTRY.filter((model) => model.provider === provider);
}

export function getModelById(id: string): Readonly<ModelDefinition> | null {
  return MODEL_REGISTRY.find((model) => model.id === id) ?? null;
}

export function getModelIdByShortName(shortName: string): string {
  const model = MODEL_REGISTRY.find((model) => model.shortName === shortName);
  if (!model) throw new Error(`Model not found: ${shortName}`);
  return model.id;
}

/** Returns the default model for side questions, such as generating a session's title. */
export function getDefaultSummarizationModel(): string {
  return getModelIdByShortName('Haiku');
}

/**
 * Returns the model's name. For an unknown model, derives it from the id: "Sonnet 4" for "claude-sonnet-4-20250514".
 */
export function getModelDisplayName(id: string): string {
  const known = getModelById(id);
  if (known) return known.name;
  const [family, ...version] = id
    .replace('claude-', '')
    .replace(/-\d{8}$/, '')
    .split('-');
  if (!family) return id;
  return [capitalize(family), version.join('.')].filter(Boolean).join(' ');
}

/**
 * Returns the name without a version. For an unknown model, derives it from the id: "Sonnet" for
 * "claude-sonnet-4-20250514". An id such as "gpt-5.2" stays as it is, because only the version tells it from "gpt-5.1".
 */
export function getModelShortName(id: string): string {
  const known = getModelById(id);
  if (known) return known.shortName;
  if (id.includes('/')) return id.slice(id.lastIndexOf('/') + 1) || id;
  const name = id.replace('claude-', '');
  const withoutVersion = name.replace(/-[\d.-]+$/, '');
  return withoutVersion === name || isClaudeModel(id) ? capitalize(withoutVersion) : id;
}

export function getModelContextWindow(id: string): number | null {
  return getModelById(id)?.contextWindow ?? null;
}

export function getModelProvider(id: string): AgentProvider | null {
  return getModelById(id)?.provider ?? null;
}

export function isOpusModel(id: string): boolean {
  return id.includes('opus');
}

export function isClaudeModel(id: string): boolean {
  return /^claude-|\/claude/i.test(id);
}

/** Matches the models that Codex knows. It sends no thinking level to any other model. */
const KNOWN_TO_CODEX = /^(?:[\w-]+\/)?gpt-5\.(?:[245]|3-codex)/;

/** Whether a runtime sends the chosen thinking level to the model. Copilot lists this for each of its models. */
export function hasThinkingLevels(id: string, runtime: AgentProvider): boolean {
  if (runtime === 'openai') return KNOWN_TO_CODEX.test(id);
  return runtime === 'copilot' || isClaudeModel(id);
}

export function isCodexModel(id: string): boolean {
  return /codex/i.test(id);
}

export function isCopilotModel(id: string): boolean {
  return getModelProvider(id) === 'copilot';
}
