/**
 * Removes a message and all later ones from a conversation. This creates a shorter copy, whose id is returned. Returns
 * null if nothing came before the message, and the old id if the message is not in the conversation. `dir` is the
 * folder in which the runtime works.
 */
export async function withoutMessage(conversationId: string, messageId: string, dir: string): Promise<string | null> {
  const { forkSession, getSessionMessages } = await import('@anthropic-ai/claude-agent-sdk');
  const messages = await getSessionMessages(conversationId, { dir });
  const index = messages.findIndex(({ uuid }) => uuid === messageId);
  if (index === -1 && messages.length > 0) return conversationId;
  const upToMessageId = messages[index - 1]?.uuid;
  return upToMessageId ? (await forkSession(conversationId, { dir, upToMessageId })).sessionId : null;
}
