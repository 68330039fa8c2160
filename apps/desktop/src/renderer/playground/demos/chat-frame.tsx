import { CHAT_LAYOUT } from '@zorva-agent/ui/chat/layout.ts';
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import type { ReactNode } from 'react';

/** Shows a message field below chat bubbles. The first bubble is the user's, the second the assistant's, and so on. */
export function ChatFrame({ bubbles = [], children }: { bubbles?: string[]; children: ReactNode }) {
  return (
    <div className={cn('flex size-full min-h-0 flex-col', CHAT_LAYOUT.maxWidth)}>
      <div className="min-h-0 flex-1 space-y-3 overflow-y-auto p-5">
        {bubbles.map((text) => (
          <p
            key={text}
            className="w-fit max-w-4/5 rounded-[16px] px-4 py-2.5 text-sm odd:ml-auto odd:bg-foreground odd:text-background even:bg-foreground/5"
          >
            {text}
          </p>
        ))}
      </div>
      <div className="px-5 pb-5">{children}</div>
    </div>
  );
}
