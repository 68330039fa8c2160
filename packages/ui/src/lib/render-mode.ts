/** How much styling a text gets: none to speak of, the chat's, or a document's. */
export type RenderMode = 'terminal' | 'minimal' | 'full';
