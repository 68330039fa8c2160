/** Class names that lay out the column of a conversation. */
export const CHAT_LAYOUT = {
  maxWidth: 'mx-auto max-w-[840px]',
  containerPadding: 'px-5 py-8',
  messageSpacing: 'space-y-2.5',
  userMessagePadding: 'pt-4 pb-2',
} as const;
