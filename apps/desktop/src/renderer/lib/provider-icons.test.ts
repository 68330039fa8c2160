/*
 * Each row gives a connection type, its address, the type whose icon is expected, and the expected
 * name.
 */
import { expect, test } from 'vitest';
import { getProviderDisplayName, getProviderIcon } from './provider-icons.ts';

test.each([
  ['openai_compat', 'https://OpenRouter.ai/ollama', 'openrouter', 'OpenRouter'],
  ['anthropic_compat', 'http://localhost:11434', 'anthropic', 'Anthropic'],
  ['anthropic', 'https://openrouter.ai/api', 'anthropic', 'OpenRouter'],
  ['vertex', 'https://api.anthropic.com', 'anthropic', 'vertex'],
  ['bedrock', undefined, 'none', 'bedrock'],
])('%s at %s', (type, baseUrl, mark, name) => {
  expect(getProviderIcon(type, baseUrl)).toBe(getProviderIcon(mark));
  // Two nulls would also pass the comparison above, so this checks that only the `none` row has no
  // icon.
  expect(getProviderIcon(type, baseUrl) === null).toBe(mark === 'none');
  expect(getProviderDisplayName(type, baseUrl)).toBe(name);
});
