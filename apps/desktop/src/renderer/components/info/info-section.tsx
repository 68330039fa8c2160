/*
 * Shows a titled card, with an optional description and actions above it. The card clips its
 * children, so their backgrounds follow its rounded corners.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { type ReactNode, useId } from 'react';

export interface Info_SectionProps {
  title: string;
  description?: string;
  actions?: ReactNode;
  children: ReactNode;
  className?: string;
}

export function Info_Section({ title, description, actions, children, className }: Info_SectionProps) {
  // Links the section to its heading for screen readers. A generated id stays unique even if two
  // sections have the same title.
  const titleId = useId();
  return (
    <section aria-labelledby={titleId} className={cn('space-y-2.5', className)}>
      <div className="flex items-end gap-4 pl-1">
        <div className="min-w-0 flex-1 space-y-0.5">
          <h3 id={titleId} className="font-semibold">
            {title}
          </h3>
          {description && <p className="text-sm text-muted-foreground">{description}</p>}
        </div>
        {actions}
      </div>
      <div className="overflow-hidden rounded-[10px] bg-background shadow-minimal">{children}</div>
    </section>
  );
}
