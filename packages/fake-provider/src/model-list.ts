/**
 * The same list for all clients. It has the fields of OpenAI and Anthropic, and the capabilities that Copilot needs.
 */
export function modelList(): object {
  const limits = { max_context_window_tokens: 200_000, max_prompt_tokens: 128_000, max_output_tokens: 16_000 };
  const supports = {
    streaming: true,
    tool_calls: true,
    parallel_tool_calls: true,
    reasoning_effort: ['low', 'medium', 'high'],
  };
  const data = ['claude-sonnet-4-6', 'gpt-5.3-codex', 'gpt-5'].map((id) => ({
    id,
    object: 'model',
    type: 'model',
    name: id,
    display_name: id,
    created: 0,
    owned_by: 'fake',
    vendor: 'fake',
    version: id,
    preview: false,
    model_picker_enabled: true,
    policy: { state: 'enabled', terms: '' },
    supported_endpoints: ['/chat/completions'],
    capabilities: { family: id, type: 'chat', object: 'model_capabilities', tokenizer: 'o200k_base', limits, supports },
  }));
  return { object: 'list', has_more: false, data };
}
