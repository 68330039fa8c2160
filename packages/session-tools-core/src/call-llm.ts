/*
 * Defines the tool through which the model puts a question to a second model. The options are
 * checked first, then the function from the session context makes the call, so this code need not
 * know how the answer is obtained. An error that is returned and an error that is thrown both end
 * as a failure text.
 */
import { reasonOf } from '@zorva-agent/core/utils';
import { callLlmInput, checkOptions, EMPTY_ANSWER } from '@zorva-agent/shared/agent/llm-tool';
import { defineTool, successResponse } from '@zorva-agent/shared/mcp';
import { failure, type SessionToolContext } from './context.ts';

export const callLlmTool = defineTool({
  name: 'call_llm',
  displayName: 'LLM Query',
  isHarmless: true,
  description: `Invoke a secondary LLM for focused subtasks. Use for:
- Cost optimization: use a smaller model for simple tasks (summarization, classification)
- Structured output: JSON schema compliance (guaranteed with API key, prompt-based with OAuth)
- Extended thinking: deep reasoning for specific subtasks (API key only)
- Parallel processing: call multiple times in one message - all run simultaneously
- Context isolation: process content without polluting main context

Pass file paths via 'attachments' - the tool loads content automatically.
For large files (>2000 lines), use {path, startLine, endLine} to select a portion.

Features depend on authentication:
- API key: Full features including structured output (tool_choice), extended thinking, and images
- OAuth: Basic features — structured output via prompt instructions, no thinking, text files only`,
  input: callLlmInput,
  isReadOnly: true,
  async run(context: SessionToolContext, input, signal) {
    try {
      // Stands inside the `try`, so if it throws, the model gets the reason as an answer and no
      // call is made.
      checkOptions(input);
      const result = await context.callLlm(input, signal);
      // An empty text counts as a success, but is replaced by a fixed answer.
      return 'error' in result ? failure(`Error: ${result.error}`) : successResponse(result.text || EMPTY_ANSWER);
    } catch (error) {
      return failure(`Error: ${reasonOf(error)}`);
    }
  },
});
