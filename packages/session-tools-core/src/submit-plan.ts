/*
 * Accepts a plan by its path: the file must exist, be a regular file and be readable before the
 * session's callback hears of it. Each failed check returns an error response instead of throwing,
 * so the callback runs only after all of them have passed.
 */
import { existsSync, readFileSync, statSync } from 'node:fs';
import { reasonOf } from '@zorva-agent/core/utils';
import { defineTool, errorResponse, successResponse } from '@zorva-agent/shared/mcp';
import * as z from 'zod';
import type { SessionToolContext } from './context.ts';

export const submitPlan = defineTool({
  name: 'SubmitPlan',
  displayName: 'Submit Plan',
  isHarmless: true,
  description: `Submit a plan for user review.

Call this after you have written your plan to a markdown file using the Write tool.
The plan will be displayed to the user in a special formatted view.

**IMPORTANT:** After calling this tool:
- Execution will be **automatically paused** to present the plan to the user
- No further tool calls or text output will be processed after this tool returns
- The conversation will resume when the user responds (accepts, modifies or rejects the plan)
- Put nothing after this call: it would not be executed`,
  input: z.object({ planPath: z.string().describe('Absolute path to the plan markdown file you wrote') }),
  run({ callbacks }: SessionToolContext, { planPath }) {
    if (!existsSync(planPath)) {
      return errorResponse(
        `Plan file not found at ${planPath}. Please write the plan file first using the Write tool.`,
      );
    }
    // A folder passes the existence check above but fails here. The thrown error goes to the same
    // catch block as a failed `statSync` or read.
    try {
      // Refuses a named pipe, because reading it would block the whole process.
      if (!statSync(planPath).isFile()) throw new Error(`${planPath} is not a regular file`);
      // The content is discarded. The read only proves that the file can be read, so that a
      // missing permission is reported before the plan is submitted.
      readFileSync(planPath);
    } catch (error) {
      return errorResponse(`Failed to read plan file: ${reasonOf(error)}`);
    }
    callbacks.onPlanSubmitted(planPath);
    return successResponse('Plan submitted for review. Waiting for user feedback.');
  },
});
