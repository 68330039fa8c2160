/*
 * Dresses the parts of cmdk's command menu in the app's classes. Most parts are made by `styled`
 * from a cmdk component, a slot name and classes, while the input is written out because it needs
 * an icon beside it. cmdk does the filtering and keyboard selection, so the parts have to be
 * rendered inside `Command`, which `CommandDialog` already supplies around its children.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { Command as Primitive } from 'cmdk';
import { Search } from 'lucide-react';
import type { ComponentProps } from 'react';
import { Dialog, DialogContent, DialogTitle } from './dialog.tsx';
import { styled } from './styled.tsx';

export const Command = styled(
  Primitive,
  'command',
  'flex size-full flex-col overflow-hidden rounded-md bg-background text-foreground',
);
export const CommandList = styled(Primitive.List, 'command-list', 'max-h-[300px] overflow-x-hidden overflow-y-auto');
export const CommandEmpty = styled(Primitive.Empty, 'command-empty', 'py-6 text-center text-sm');
export const CommandSeparator = styled(Primitive.Separator, 'command-separator', 'h-px bg-border');
export const CommandShortcut = styled(
  'span',
  'command-shortcut',
  'ml-auto text-xs tracking-widest text-muted-foreground',
);
export const CommandGroup = styled(Primitive.Group, 'command-group', [
  'p-1 *:[[cmdk-group-heading]]:px-2 *:[[cmdk-group-heading]]:py-1.5 *:[[cmdk-group-heading]]:text-xs',
  '*:[[cmdk-group-heading]]:font-medium *:[[cmdk-group-heading]]:text-muted-foreground',
]);
/**
 * cmdk itself sets `data-selected` on the highlighted item, so the highlight follows the arrow
 * keys as well as the pointer. The icon size sits in `:where()`, which adds no specificity, so an
 * icon's own size class wins.
 */
export const CommandItem = styled(Primitive.Item, 'command-item', [
  'flex cursor-default items-center gap-2 rounded-sm px-2 py-1.5 text-sm select-none data-[selected=true]:bg-foreground/5',
  'data-[disabled=true]:pointer-events-none data-[disabled=true]:opacity-50 [&_svg]:pointer-events-none [&_svg]:shrink-0 [:where(&_svg)]:size-4',
]);

/**
 * `className` reaches the input and not the bordered row around it.
 */
export function CommandInput({ className, ...props }: ComponentProps<typeof Primitive.Input>) {
  return (
    <div data-slot="command-input-wrapper" className="flex items-center gap-2 border-b px-3">
      <Search className="size-4 shrink-0 opacity-50" />
      <Primitive.Input
        data-slot="command-input"
        className={cn('h-10 w-full text-sm outline-hidden disabled:cursor-not-allowed disabled:opacity-50', className)}
        {...props}
      />
    </div>
  );
}

/** A larger command menu in a dialog. */
export function CommandDialog({ children, ...props }: ComponentProps<typeof Dialog>) {
  // The hidden title gives the dialog its accessible name, and the explicit `undefined` tells
  // Radix that a description is left out on purpose.
  return (
    <Dialog {...props}>
      <DialogContent showCloseButton={false} aria-describedby={undefined} className="gap-0 overflow-hidden p-0">
        <DialogTitle className="sr-only">コマンド</DialogTitle>
        <Command className="[&_[cmdk-group]:not([hidden])~[cmdk-group]]:pt-0 [&_[cmdk-item]]:py-3 [&_input]:h-12 [&_svg]:size-5">
          {children}
        </Command>
      </DialogContent>
    </Dialog>
  );
}
