import type { ReactNode } from 'react';

export interface RichBlockProps {
  /** The fence's body. */
  code: string;
  /** That body as a code block, for one that cannot be shown. */
  fallback: ReactNode;
}
