/** The column of a conversation, as class names. */
export const CHAT_LAYOUT = {
  maxWidth: 'mx-auto max-w-[840px]',
  containerPadding: 'px-5 py-8',
  messageSpacing: 'space-y-2.5',
  userMessagePadding: 'pt-4 pb-2',
} as const;
