import { cn } from '@zorva-agent/ui/lib/cn.ts';
import type { ComponentProps } from 'react';

/** The column that a page fills. The frame around it provides the background, the corners and the shadow. */
export function Panel({ className, ...props }: ComponentProps<'div'>) {
  return <div className={cn('flex h-full min-w-0 flex-1 flex-col overflow-hidden', className)} {...props} />;
}

/** Grey text in the middle of a panel that has nothing else to show. */
export function PanelNote({ className, ...props }: ComponentProps<'p'>) {
  return <p className={cn('m-auto px-6 text-center text-sm text-muted-foreground', className)} {...props} />;
}
