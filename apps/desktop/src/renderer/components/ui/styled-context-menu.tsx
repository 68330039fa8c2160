/*
 * Provides the styled variant of the context menu. A shared factory builds most parts from the
 * Radix menu, while the content wraps the plain `ContextMenuContent`.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { type MenuWidth, styledMenuClasses } from '@zorva-agent/ui/ui/menu-classes.ts';
import { createStyledMenuParts } from '@zorva-agent/ui/ui/menu-parts.tsx';
import { ContextMenu as Menu } from 'radix-ui';
import type { ComponentProps } from 'react';
import { ContextMenuContent, withShortcut } from './context-menu.tsx';

export { ContextMenu, ContextMenuTrigger } from './context-menu.tsx';

const parts = createStyledMenuParts(Menu, 'context-menu');

/**
 * The order matters: the wrapped `MenuItem` must come after the spread to replace the factory's
 * one.
 */
export const contextMenuParts = { ...parts, MenuItem: withShortcut(parts.MenuItem) };

export const {
  MenuItem: StyledContextMenuItem,
  Separator: StyledContextMenuSeparator,
  Sub: StyledContextMenuSub,
  SubTrigger: StyledContextMenuSubTrigger,
  SubContent: StyledContextMenuSubContent,
} = contextMenuParts;

export function StyledContextMenuContent({
  minWidth,
  className,
  ...props
}: ComponentProps<typeof ContextMenuContent> & MenuWidth) {
  // `minWidth` is merged as a class name, before `className`, and is not passed on as a prop.
  return <ContextMenuContent className={cn(styledMenuClasses.content, minWidth, className)} {...props} />;
}
