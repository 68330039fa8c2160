import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { type MenuWidth, styledMenuClasses } from '@zorva-agent/ui/ui/menu-classes.ts';
import { createStyledMenuParts } from '@zorva-agent/ui/ui/menu-parts.tsx';
import { ContextMenu as Menu } from 'radix-ui';
import type { ComponentProps } from 'react';
import { ContextMenuContent, withShortcut } from './context-menu.tsx';

export { ContextMenu, ContextMenuSub as StyledContextMenuSub, ContextMenuTrigger } from './context-menu.tsx';

const parts = createStyledMenuParts(Menu, 'context-menu');

export const StyledContextMenuItem = withShortcut(parts.Item);

export const {
  Separator: StyledContextMenuSeparator,
  SubTrigger: StyledContextMenuSubTrigger,
  SubContent: StyledContextMenuSubContent,
} = parts;

export function StyledContextMenuContent({
  minWidth,
  className,
  ...props
}: ComponentProps<typeof ContextMenuContent> & MenuWidth) {
  return <ContextMenuContent className={cn(styledMenuClasses.content, minWidth, className)} {...props} />;
}
