/** How much styling a text gets: almost none, that of the chat, or that of a document. */
export type RenderMode = 'terminal' | 'minimal' | 'full';
