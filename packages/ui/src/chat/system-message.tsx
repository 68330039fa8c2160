import { cn } from '../lib/cn.ts';
import { Markdown } from '../markdown/markdown.tsx';

export type SystemMessageType = 'error' | 'warning' | 'info' | 'system';

const QUIET = 'border bg-muted/30 text-muted-foreground';

const SYSTEM_MESSAGE_STYLES: Record<SystemMessageType, string> = {
  error: 'bg-destructive/3 text-destructive-text shadow-tinted [--shadow-color:var(--destructive-rgb)]',
  warning: 'bg-info/3 text-info-text shadow-tinted [--shadow-color:var(--info-rgb)]',
  info: QUIET,
  system: QUIET,
};

export function SystemMessage({
  content,
  type,
  className,
}: {
  content: string;
  type: SystemMessageType;
  className?: string;
}) {
  return (
    <div className={cn('px-4 py-2', className)}>
      <Markdown className={cn('rounded-[8px] px-3 py-2 text-sm', SYSTEM_MESSAGE_STYLES[type])}>{content}</Markdown>
    </div>
  );
}
