import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { cn } from '../lib/cn.ts';

interface Props {
  icon?: LucideIcon;
  title: ReactNode;
  actions?: ReactNode;
  className?: string;
  children?: ReactNode;
}

/** The frame around code, a table or a preview inside a text. */
export function BlockFrame({ icon: Icon, title, actions, className, children }: Props) {
  return (
    <div className={cn('group/block overflow-hidden rounded-[8px] border bg-foreground/2', className)}>
      <div className="flex h-[34px] items-center gap-1 border-b bg-foreground/2 pr-1 pl-3 text-[12px] font-medium text-muted-foreground select-none">
        {Icon && <Icon className="mr-1 size-[13px] shrink-0" />}
        <span className="flex-1 truncate">{title}</span>
        {actions}
      </div>
      {children}
    </div>
  );
}

/** Shown instead of content that is not loaded yet or failed to load. */
export function Note({ isError, children }: { isError?: boolean; children: ReactNode }) {
  return (
    <div
      role={isError ? 'alert' : undefined}
      className={cn(
        'px-4 py-8 text-center text-[13px] break-words',
        isError ? 'text-destructive' : 'text-muted-foreground',
      )}
    >
      {children}
    </div>
  );
}
