import { createContext } from 'react';
import type { RenderMode } from '../lib/render-mode.ts';

export interface MarkdownSettings {
  mode: RenderMode;
  onUrlClick?: (url: string) => void;
  onFileClick?: (path: string) => void;
  /**
   * A diagram at the start of the text. It has no full-screen button, because the card's own button is in the same
   * place.
   */
  leadingDiagram?: string;
}

/** Passes on the settings that differ between texts, so that all texts can share the same element components. */
export const MarkdownContext = createContext<MarkdownSettings>({ mode: 'minimal' });
