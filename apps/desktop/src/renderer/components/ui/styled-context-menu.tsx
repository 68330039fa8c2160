import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { type MenuWidth, styledMenuClasses } from '@zorva-agent/ui/ui/menu-classes.ts';
import { ContextMenu as Menu } from 'radix-ui';
import type { ComponentProps } from 'react';
import { ContextMenuContent, ContextMenuItem, ContextMenuSubTrigger } from './context-menu.tsx';
import { styled } from './styled.tsx';

export { ContextMenu, ContextMenuSub as StyledContextMenuSub, ContextMenuTrigger } from './context-menu.tsx';

export const StyledContextMenuItem = styled(
  ContextMenuItem,
  'context-menu-item',
  // Here a destructive item shows by its colour alone.
  `${styledMenuClasses.item} data-[variant=destructive]:focus:bg-foreground/5 dark:data-[variant=destructive]:focus:bg-foreground/5 [:where(&>svg)]:text-inherit`,
);
export const StyledContextMenuSubTrigger = styled(
  ContextMenuSubTrigger,
  'context-menu-sub-trigger',
  `${styledMenuClasses.subTrigger} [:where(&>svg)]:text-inherit [&>svg:last-child]:text-muted-foreground`,
);
export const StyledContextMenuSeparator = styled(Menu.Separator, 'context-menu-separator', styledMenuClasses.separator);

export function StyledContextMenuContent({
  minWidth,
  className,
  ...props
}: ComponentProps<typeof ContextMenuContent> & MenuWidth) {
  return <ContextMenuContent className={cn(styledMenuClasses.content, minWidth, className)} {...props} />;
}

export function StyledContextMenuSubContent({
  minWidth,
  className,
  ...props
}: ComponentProps<typeof Menu.SubContent> & MenuWidth) {
  return (
    <Menu.Portal>
      <Menu.SubContent
        data-slot="context-menu-sub-content"
        sideOffset={-4}
        collisionPadding={8}
        className={cn(styledMenuClasses.subContent, minWidth, className)}
        {...props}
      />
    </Menu.Portal>
  );
}
