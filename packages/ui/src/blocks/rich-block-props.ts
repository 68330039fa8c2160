import type { ReactNode } from 'react';

export interface RichBlockProps {
  /** The text inside the fenced code block, without the fences. */
  code: string;
  /** A plain code block with this text. The rich block shows it if the text is not valid. */
  fallback: ReactNode;
}
