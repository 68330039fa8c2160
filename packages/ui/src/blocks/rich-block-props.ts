import type { ReactNode } from 'react';

export interface RichBlockProps {
  /** The text between the fences. */
  code: string;
  /** The same text as a code block, for content that the block cannot show. */
  fallback: ReactNode;
}
