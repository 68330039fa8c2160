/*
 * Builds the app's context menu on Radix and lets single keys choose its items. An item with a
 * `shortcut` carries the key in a `data-shortcut` attribute, and the menu's content looks for that
 * attribute on each key press and clicks the item it finds. The attribute is the only link between
 * the two, so items need no registration.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { isComposing } from '@zorva-agent/ui/lib/composition.ts';
import { menuClasses } from '@zorva-agent/ui/ui/menu-classes.ts';
import { ContextMenu as Menu } from 'radix-ui';
import type { ComponentProps, KeyboardEvent } from 'react';
import { createMenuParts } from './menu-parts.tsx';
import { styled } from './styled.tsx';

const parts = createMenuParts(Menu, 'context-menu');

export const ContextMenu = Menu.Root;
export const ContextMenuPortal = Menu.Portal;
export const ContextMenuSub = Menu.Sub;
export const ContextMenuTrigger = styled(Menu.Trigger, 'context-menu-trigger');
export const ContextMenuShortcut = styled(
  'span',
  'context-menu-shortcut',
  'ml-auto rounded border border-foreground/15 px-1 text-[10px] font-medium opacity-50',
);

export const {
  Group: ContextMenuGroup,
  CheckboxItem: ContextMenuCheckboxItem,
  RadioGroup: ContextMenuRadioGroup,
  RadioItem: ContextMenuRadioItem,
  Label: ContextMenuLabel,
  Separator: ContextMenuSeparator,
  SubTrigger: ContextMenuSubTrigger,
  SubContent: ContextMenuSubContent,
} = parts;

/**
 * `onKeyDown` is taken out of the props because the spread at the end would otherwise replace the
 * handler that runs the shortcuts.
 */
export function ContextMenuContent({ className, onKeyDown, ...props }: ComponentProps<typeof Menu.Content>) {
  return (
    <Menu.Portal>
      <Menu.Content
        data-slot="context-menu-content"
        collisionPadding={8}
        className={cn(menuClasses.content, className)}
        onKeyDown={(event) => {
          onKeyDown?.(event);
          runShortcut(event);
        }}
        {...props}
      />
    </Menu.Portal>
  );
}

/**
 * This call stands above the declaration of `withShortcut` and works because function declarations
 * are hoisted. A `const` function would throw here while the module loads.
 */
export const ContextMenuItem = withShortcut(parts.MenuItem);

/** Adds a `shortcut` to an item. This is a single key that chooses the item while its menu has the focus. */
export function withShortcut(Item: typeof parts.MenuItem) {
  return function ItemWithShortcut({
    shortcut,
    children,
    ...props
  }: ComponentProps<typeof Item> & { shortcut?: string }) {
    // Without a shortcut, the item gets no `data-shortcut`, so `runShortcut` cannot find it.
    if (!shortcut) return <Item {...props}>{children}</Item>;
    return (
      <Item data-shortcut={shortcut.toLowerCase()} {...props}>
        {children}
        <ContextMenuShortcut>{shortcut}</ContextMenuShortcut>
      </Item>
    );
  };
}

function runShortcut(event: KeyboardEvent<HTMLElement>) {
  // Shift is not in this list. Both sides are compared in lower case, so "R" and "r" choose the
  // same item.
  if (isComposing(event) || event.metaKey || event.ctrlKey || event.altKey) return;
  const items = event.currentTarget.querySelectorAll<HTMLElement>('[data-shortcut]:not([data-disabled])');
  // If several enabled items share a key, the last one in document order wins.
  const item = [...items].findLast(({ dataset }) => dataset.shortcut === event.key.toLowerCase());
  if (!item) return;
  // Radix skips its own key handling for a prevented event, so the key does not also start its
  // search by typed letters.
  event.preventDefault();
  // A real click takes the same path as the mouse, including the item's handlers and the closing
  // of the menu.
  item.click();
}
