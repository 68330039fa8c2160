/*
 * Wraps its children in a card sized to its content, inside a preview overlay labelled as a table;
 * the remaining properties come after the badge and can therefore replace it.
 */
import { Table2 } from 'lucide-react';
import type { ReactNode } from 'react';
import { cn } from '../lib/cn.ts';
import { FIT_CONTENT, OVERLAY_CARD, type OverlayProps, PreviewOverlay } from './preview-overlay.tsx';

export function DataTableOverlay({
  children,
  ...props
}: OverlayProps & { title: string; subtitle?: string; headerActions?: ReactNode; children: ReactNode }) {
  return (
    <PreviewOverlay typeBadge={{ icon: Table2, label: 'Table' }} {...props}>
      <div className="flex min-h-0 flex-col px-6">
        <div className={cn(OVERLAY_CARD, FIT_CONTENT, 'mx-auto flex min-h-0 flex-col select-text')}>{children}</div>
      </div>
    </PreviewOverlay>
  );
}
