import { Tooltip as Primitive } from 'radix-ui';
import {
  createContext,
  useContext,
  useEffect,
  useState,
  type ComponentProps,
  type ReactElement,
  type ReactNode,
} from 'react';
import { flushSync } from 'react-dom';
import { cn } from '../lib/cn.ts';

type State = 'closed' | 'open' | 'dismissed';

const StateContext = createContext<State>('closed');

/** Escape closes the tooltip, and the same key press also reaches the dialog, menu or window around it. */
export function Tooltip({ children, ...props }: ComponentProps<typeof Primitive.Root>) {
  const [state, setState] = useState<State>('closed');
  const isOpen = state === 'open';
  useEffect(() => {
    if (!isOpen) return;
    // Closes the tooltip before the key reaches the document. There, Escape closes only the topmost layer, and an open
    // tooltip would be that layer.
    const dismiss = ({ key }: KeyboardEvent) => key === 'Escape' && flushSync(() => setState('dismissed'));
    window.addEventListener('keydown', dismiss, true);
    return () => window.removeEventListener('keydown', dismiss, true);
  }, [isOpen]);
  return (
    <Primitive.Root open={isOpen} onOpenChange={(opens) => setState(opens ? 'open' : 'closed')} {...props}>
      <StateContext value={state}>{children}</StateContext>
    </Primitive.Root>
  );
}

/** Does not open the tooltip when a closed menu or another window returns the focus. */
export function TooltipTrigger({ onFocus, ...props }: ComponentProps<typeof Primitive.Trigger>) {
  return (
    <Primitive.Trigger
      onFocus={(event) => {
        onFocus?.(event);
        if (!event.relatedTarget) event.preventDefault();
      }}
      {...props}
    />
  );
}

export function TooltipProvider(props: ComponentProps<typeof Primitive.Provider>) {
  return <Primitive.Provider delayDuration={300} disableHoverableContent {...props} />;
}

/** The tooltip is dark in both themes. */
export function TooltipContent({ className, ...props }: ComponentProps<typeof Primitive.Content>) {
  const isDismissed = useContext(StateContext) === 'dismissed';
  return (
    <Primitive.Portal>
      <Primitive.Content
        sideOffset={4}
        collisionPadding={8}
        className={cn(
          'tooltip-content dark z-tooltip max-w-sm rounded-[8px] border border-foreground/10 bg-background/80 px-2.5 py-1.5 text-xs break-words text-foreground backdrop-blur-xl backdrop-saturate-150',
          isDismissed && 'animate-none!',
          className,
        )}
        {...props}
      />
    </Primitive.Portal>
  );
}

/** Adds a tooltip to an element. Without a `label`, the element stays as it is. */
export function Hint({
  label,
  children,
  ...props
}: { label: ReactNode; children: ReactElement } & ComponentProps<typeof Primitive.Content>) {
  if (!label) return children;
  return (
    <Tooltip>
      <TooltipTrigger asChild>{children}</TooltipTrigger>
      <TooltipContent {...props}>{label}</TooltipContent>
    </Tooltip>
  );
}
