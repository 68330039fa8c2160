/**
 * How a text is styled: "terminal" has almost no styles, "minimal" looks like the chat, and "full" looks like a
 * document.
 */
export type RenderMode = 'terminal' | 'minimal' | 'full';
