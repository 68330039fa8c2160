import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { Check } from 'lucide-react';

/** A check mark at the end of a row. A hidden one takes up the same space. */
export function CheckMark({ isChecked }: { isChecked: boolean }) {
  return (
    <span
      role="img"
      aria-label="選択中"
      className={cn(
        'flex size-4 shrink-0 items-center justify-center rounded-full bg-foreground',
        !isChecked && 'invisible',
      )}
    >
      <Check className="size-2.5 text-background" strokeWidth={3} />
    </span>
  );
}
