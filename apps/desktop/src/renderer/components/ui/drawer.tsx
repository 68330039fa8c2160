/*
 * Builds a panel that slides over one edge of the window from Radix's dialog parts. `Drawer` puts
 * its direction into a context, and `DrawerContent` reads it to choose the position and to set
 * `data-direction`. The header's classes react to that attribute, so the parts agree on the edge
 * without passing it along.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { Dialog as Primitive } from 'radix-ui';
import { type ComponentProps, createContext, type ReactNode, use } from 'react';
import { styled } from './styled.tsx';

/**
 * Top and bottom drawers span the full width and are limited to 80% of the window's height. Side
 * drawers span the full height and take three quarters of the width, up to a fixed maximum on
 * wider windows.
 */
const placements = {
  top: 'inset-x-0 top-0 max-h-[80vh] border-b',
  bottom: 'inset-x-0 bottom-0 max-h-[80vh] border-t',
  left: 'inset-y-0 left-0 w-3/4 border-r sm:max-w-sm',
  right: 'inset-y-0 right-0 w-3/4 border-l sm:max-w-sm',
};

type Direction = keyof typeof placements;

/**
 * The default equals that of `Drawer`, so content without this provider is also placed at the
 * bottom.
 */
const DirectionContext = createContext<Direction>('bottom');

/** A dialog that is attached to one edge of the window. */
export function Drawer({
  direction = 'bottom',
  ...props
}: ComponentProps<typeof Primitive.Root> & { direction?: Direction }) {
  return (
    <DirectionContext value={direction}>
      <Primitive.Root {...props} />
    </DirectionContext>
  );
}

export const DrawerPortal = Primitive.Portal;
export const DrawerTrigger = styled(Primitive.Trigger, 'drawer-trigger');
export const DrawerClose = styled(Primitive.Close, 'drawer-close');
export const DrawerOverlay = styled(Primitive.Overlay, 'drawer-overlay', 'fixed inset-0 z-modal bg-black/50');
/**
 * The text is centred only in narrow windows, and only if an ancestor has the direction "top" or
 * "bottom".
 */
export const DrawerHeader = styled(
  'div',
  'drawer-header',
  'flex flex-col gap-1 p-4 max-md:in-data-[direction=bottom]:text-center max-md:in-data-[direction=top]:text-center',
);
/**
 * The automatic top margin pushes the footer to the end of the panel's flex column when there is
 * room left.
 */
export const DrawerFooter = styled('div', 'drawer-footer', 'mt-auto flex flex-col gap-2 p-4');
export const DrawerTitle = styled(Primitive.Title, 'drawer-title', 'font-semibold text-foreground');
export const DrawerDescription = styled(Primitive.Description, 'drawer-description', 'text-sm text-muted-foreground');

/**
 * Leaving out `overlay` gives the standard one. Passing `null` shows no overlay, because defaults
 * only replace `undefined`.
 */
export function DrawerContent({
  overlay = <DrawerOverlay />,
  className,
  children,
  ...props
}: ComponentProps<typeof Primitive.Content> & { overlay?: ReactNode }) {
  // Used three times below: for the attribute, the placement classes and the grab bar, which only
  // a bottom drawer shows.
  const direction = use(DirectionContext);
  return (
    <DrawerPortal>
      {overlay}
      <Primitive.Content
        data-slot="drawer-content"
        data-direction={direction}
        className={cn(
          'fixed z-modal flex flex-col bg-background outline-hidden scenic:backdrop-blur-xl',
          placements[direction],
          className,
        )}
        {...props}
      >
        {direction === 'bottom' && <div className="mx-auto mt-4 h-2 w-[100px] shrink-0 rounded-full bg-muted" />}
        {children}
      </Primitive.Content>
    </DrawerPortal>
  );
}
