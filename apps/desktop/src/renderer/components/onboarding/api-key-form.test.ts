import { expect, test } from 'vitest';
import { getPresetsForProvider, initialFields, toSubmitData, withBaseUrl } from './api-key-form.ts';

const presets = getPresetsForProvider('anthropic');
const typed = (baseUrl: string, models: string) => withBaseUrl({ ...initialFields(presets), models }, baseUrl, presets);

test.each([
  [
    'models are trimmed and keep their order',
    ' http://a ',
    ' b , a,, ',
    { baseUrl: 'http://a', connectionDefaultModel: 'b', models: ['b', 'a'] },
  ],
  [
    'a known address fills an empty model field',
    'http://localhost:11434',
    ' ',
    { baseUrl: 'http://localhost:11434', connectionDefaultModel: 'qwen3-coder', models: ['qwen3-coder'] },
  ],
  ['without an address, the models stay', '', 'a', { connectionDefaultModel: 'a', models: ['a'] }],
  ["the provider's own address hides both fields", 'https://api.anthropic.com', 'other/model', {}],
])('%s', (_, baseUrl, models, sent) => {
  expect(toSubmitData(' key ', typed(baseUrl, models))).toEqual({ apiKey: 'key', ...sent });
});

test('an address without a model is refused', () => {
  expect(toSubmitData('key', typed('http://a', ' , ,'))).toBeNull();
});
