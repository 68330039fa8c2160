import type { ReactNode } from 'react';

/** The bottom of a form, with its buttons and a small note on the right. */
export function AnswerBar({ note, children }: { note?: ReactNode; children: ReactNode }) {
  return (
    <div className="@container flex shrink-0 flex-wrap items-center gap-x-2 gap-y-1.5 border-t border-border/50 px-4 py-2 [&_svg]:@max-[280px]:hidden [&>button]:h-7">
      {children}
      <div className="ml-auto text-[10px] text-pretty text-muted-foreground">{note}</div>
    </div>
  );
}
