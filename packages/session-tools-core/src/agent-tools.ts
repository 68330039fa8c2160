/*
 * Defines two tools that act for the agent to which the session belongs: one sends a message to
 * another agent, the other records a new value for a key result. Both take the agent's slug from
 * the session context and not from the model's input, so the model cannot choose in whose name it
 * acts. Each refuses a session without an agent, hands the work to the shared agents module, and
 * turns an empty or false result into an error text for the model.
 */
import { checkInKeyResult, loadAllAgents, sendAgentMessage } from '@zorva-agent/shared/agents';
import { defineTool, successResponse } from '@zorva-agent/shared/mcp';
import { createLogger } from '@zorva-agent/shared/utils';
import * as z from 'zod';
import { failure, type InProcessContext } from './context.ts';

const log = createLogger('session-tools');

// These tools only work in sessions that belong to one of the workspace's agents.

export const agentMessage = defineTool({
  name: 'agent_message',
  displayName: 'Message Agent',
  description: `Send a message to another agent in the workspace.

Use it to ask for help, to hand off a task, to share a result or to let another agent know something.

**Types:**
- "request": asks the other agent to do something
- "response": replies to an earlier request
- "notification": informs, and expects no reply
- "handoff": passes a task on

**Limits:**
- Max 10 messages/hour between any two agents
- Reply chains limited to depth 5
- Rapid back-and-forth (6+ messages in 5 min) is auto-blocked

The recipient agent will receive the message on their next scheduled or heartbeat execution.`,
  input: z.object({
    toAgentSlug: z.string().describe('Slug of the recipient agent'),
    type: z.enum(['request', 'response', 'notification', 'handoff']).describe('Message type'),
    subject: z.string().describe('Short subject line for the message'),
    body: z.string().describe('Message body (markdown supported)'),
    priority: z.enum(['low', 'normal', 'high']).optional().describe('Message priority (default: normal)'),
    replyToId: z.string().optional().describe('ID of the message being replied to (for threading)'),
  }),
  run({ workspaceId, agentSlug }: InProcessContext, input) {
    // The slug is null in a session that a person started. After this check it is a string, as the
    // calls below need.
    if (!agentSlug) return failure('Error: agent_message can only be used by agent sessions. No agent identity found.');
    const { toAgentSlug, subject, type } = input;
    // The recipient is looked up before anything is sent, so a misspelt slug gets an answer of its
    // own with the valid slugs to choose from. With the agents "ann" and "bo", a message to "bob"
    // is answered with "ann, bo".
    const slugs = loadAllAgents(workspaceId).map(({ slug }) => slug);
    if (!slugs.includes(toAgentSlug)) {
      return failure(`Error: There is no agent "${toAgentSlug}". Agents of this workspace: ${slugs.join(', ')}`);
    }
    // The sender is set after the spread, so it would win over a field of the same name in the
    // input.
    const message = sendAgentMessage(workspaceId, { ...input, fromAgentSlug: agentSlug });
    // The missing message carries no reason, so the answer can only list the possible ones.
    if (!message) {
      return failure(
        `Error: Message to "${toAgentSlug}" was blocked. Possible reasons: rate limit exceeded, reply chain too deep, or loop detected.`,
      );
    }
    // The log names the two agents and the type, but leaves out the subject and the body.
    log.debug(`agent_message sent: ${agentSlug} -> ${toAgentSlug} (${type})`);
    return successResponse(`Message sent to ${toAgentSlug}: "${subject}" (id: ${message.id})`);
  },
});

export const updateGoalProgress = defineTool({
  name: 'update_goal_progress',
  displayName: 'Update Goal',
  description: `Update progress on a key result for one of your OKR objectives.

The value and the note are saved as a check-in.

- \`objectiveId\` and \`keyResultId\` stand in your goals context
- \`value\` replaces the previous value
- \`note\` says what you have accomplished

The updated progress will be reflected in your goals context on the next session.`,
  input: z.object({
    objectiveId: z.string().describe('ID of the objective'),
    keyResultId: z.string().describe('ID of the key result to update'),
    value: z.number().describe('New current value for the key result'),
    note: z.string().optional().describe('Optional note describing the progress update'),
  }),
  run({ workspaceId, agentSlug, sessionId }: InProcessContext, { objectiveId, keyResultId, value, note }) {
    if (!agentSlug) return failure('Error: update_goal_progress requires an agent session context.');
    // The result only tells whether the check-in worked, not which of the two ids was wrong, so
    // the error names both. The note may be undefined here.
    if (!checkInKeyResult(workspaceId, agentSlug, objectiveId, keyResultId, value, note, sessionId)) {
      return failure('Error: Could not update goal. Objective or key result not found.');
    }
    log.debug(`update_goal_progress: ${agentSlug} -> KR ${keyResultId} = ${value}`);
    // A missing or empty note leaves out the brackets. The value 40 with the note "Draft done"
    // ends in "value set to 40 (Draft done)".
    return successResponse(`Goal progress updated: value set to ${value}${note ? ` (${note})` : ''}`);
  },
});
