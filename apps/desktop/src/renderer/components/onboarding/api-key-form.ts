import type { LlmConnection } from '@zorva-agent/core';
import { getDefaultModelsForConnection, getModelId } from '@zorva-agent/shared/config/connection-rules';
import { PROVIDERS } from '@zorva-agent/shared/config/providers';
import type { KeyProvider } from './setup-methods.ts';

export interface ApiKeySubmitData {
  apiKey: string;
  /** Absent for the provider's own endpoint. */
  baseUrl?: string;
  connectionDefaultModel?: string;
  models?: string[];
}

export type PresetKey = 'anthropic' | 'openai' | 'openrouter' | 'vercel' | 'ollama' | 'custom';

export interface Preset {
  key: PresetKey;
  label: string;
  url: string;
  /**
   * The suggested text for the model field. Absent for the provider's own endpoint, where no address and no models are
   * needed.
   */
  models?: string;
}

/** The fields for the endpoint, as the user has typed them. */
export interface EndpointFields {
  preset: Preset;
  baseUrl: string;
  models: string;
}

const COMPAT_ANTHROPIC_DEFAULTS = getDefaultModelsForConnection('anthropic_compat').map(getModelId).join(', ');

const ANTHROPIC: Preset = { key: 'anthropic', label: 'Anthropic', url: PROVIDERS.anthropic.address };
const OPENAI: Preset = { key: 'openai', label: 'OpenAI', url: '' };
const CUSTOM: Preset = { key: 'custom', label: 'Custom', url: '', models: COMPAT_ANTHROPIC_DEFAULTS };

type Presets = [own: Preset, ...others: Preset[]];

const ANTHROPIC_PRESETS: Presets = [
  ANTHROPIC,
  { key: 'openrouter', label: 'OpenRouter', url: 'https://openrouter.ai/api', models: COMPAT_ANTHROPIC_DEFAULTS },
  { key: 'vercel', label: 'Vercel AI Gateway', url: 'https://ai-gateway.vercel.sh', models: COMPAT_ANTHROPIC_DEFAULTS },
  { key: 'ollama', label: 'Ollama', url: 'http://localhost:11434', models: 'qwen3-coder' },
  CUSTOM,
];

/**
 * Returns the endpoints that the user can choose. For OpenAI, this is only its own endpoint. If the stored connection
 * has another address, the user can also keep that address.
 */
export function getPresetsForProvider(provider: KeyProvider, stored?: LlmConnection): Presets {
  if (provider === 'anthropic') return ANTHROPIC_PRESETS;
  return stored?.baseUrl ? [OPENAI, { ...CUSTOM, models: '' }] : [OPENAI];
}

/**
 * Returns the fields as they are at first. Puts the default model of a stored connection first, because the first model
 * in the field becomes the default.
 */
export function initialFields(presets: Presets, stored?: LlmConnection): EndpointFields {
  const fields = fieldsOfPreset(presets[0]);
  if (!stored?.baseUrl) return fields;
  const models = new Set([stored.defaultModel, ...(stored.models ?? []).map(getModelId)]);
  return withBaseUrl({ ...fields, models: [...models].filter(Boolean).join(', ') }, stored.baseUrl, presets);
}

export function fieldsOfPreset(preset: Preset): EndpointFields {
  return { preset, baseUrl: preset.url, models: preset.models ?? '' };
}

/** Selects the preset that belongs to the address. Models that the user has typed are kept. */
export function withBaseUrl(fields: EndpointFields, baseUrl: string, presets: Presets): EndpointFields {
  const preset = presets.find(({ url }) => url && url === baseUrl) ?? presets.at(-1) ?? CUSTOM;
  return { preset, baseUrl, models: fields.models.trim() ? fields.models : (preset.models ?? '') };
}

export function isCompatible({ models }: Preset): boolean {
  return models !== undefined;
}

/** Returns the data to submit, or null if there is an address without models. Hidden fields are ignored. */
export function toSubmitData(key: string, fields: EndpointFields): ApiKeySubmitData | null {
  const apiKey = key.trim();
  if (!isCompatible(fields.preset)) return { apiKey };
  const baseUrl = fields.baseUrl.trim() || undefined;
  const models = fields.models
    .split(',')
    .map((model) => model.trim())
    .filter(Boolean);
  if (models.length === 0) return baseUrl ? null : { apiKey };
  return { apiKey, baseUrl, connectionDefaultModel: models[0], models };
}
