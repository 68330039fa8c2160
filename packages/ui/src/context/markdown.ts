import { createContext } from 'react';
import type { RenderMode } from '../lib/render-mode.ts';

interface MarkdownSettings {
  mode: RenderMode;
  onUrlClick?: (url: string) => void;
  onFileClick?: (path: string) => void;
  /**
   * The code of a diagram at the start of the text. This diagram gets no full-screen button, because the button of the
   * card around the text is in the same place.
   */
  leadingDiagram?: string;
}

/**
 * The settings that can differ between texts. They are in a context, so that all texts can share the same element
 * components.
 */
export const MarkdownContext = createContext<MarkdownSettings>({ mode: 'minimal' });
