import { createContext } from 'react';
import type { RenderMode } from '../lib/render-mode.ts';

export interface MarkdownSettings {
  mode: RenderMode;
  onUrlClick?: (url: string) => void;
  onFileClick?: (path: string) => void;
  /** The diagram that opens the text, where it lies under its card's own full-screen button. */
  leadingDiagram?: string;
}

/** How the elements learn what differs from text to text, so that their components can be the same for all. */
export const MarkdownContext = createContext<MarkdownSettings>({ mode: 'minimal' });
