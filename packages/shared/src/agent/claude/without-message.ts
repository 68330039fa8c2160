/**
 * The conversation as it was before a message, by the message's id. Returns the id under which the runtime knows it; null
 * when there was nothing before. The folder is the one that the runtime works in.
 */
export async function withoutMessage(conversationId: string, messageId: string, dir: string): Promise<string | null> {
  const { forkSession, getSessionMessages } = await import('@anthropic-ai/claude-agent-sdk');
  const messages = await getSessionMessages(conversationId, { dir });
  const index = messages.findIndex(({ uuid }) => uuid === messageId);
  if (index === -1 && messages.length > 0) return conversationId;
  const upToMessageId = messages[index - 1]?.uuid;
  return upToMessageId ? (await forkSession(conversationId, { dir, upToMessageId })).sessionId : null;
}
