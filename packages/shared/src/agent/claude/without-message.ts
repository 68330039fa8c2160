/**
 * Returns the id of a conversation without the given message and those after it, which is usually a copy. Returns null
 * if nothing came before the message. `dir` is the folder in which the runtime works.
 */
export async function withoutMessage(conversationId: string, messageId: string, dir: string): Promise<string | null> {
  const { forkSession, getSessionMessages } = await import('@anthropic-ai/claude-agent-sdk');
  const messages = await getSessionMessages(conversationId, { dir });
  const index = messages.findIndex(({ uuid }) => uuid === messageId);
  if (index === -1 && messages.length > 0) return conversationId;
  const upToMessageId = messages[index - 1]?.uuid;
  return upToMessageId ? (await forkSession(conversationId, { dir, upToMessageId })).sessionId : null;
}
