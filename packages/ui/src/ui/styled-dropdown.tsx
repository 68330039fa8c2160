import { ChevronRight } from 'lucide-react';
import { DropdownMenu as Menu } from 'radix-ui';
import type { ComponentProps } from 'react';
import { cn } from '../lib/cn.ts';
import { menuClasses, type MenuItemLook, type MenuWidth, styledMenuClasses } from './menu-classes.ts';

export const DropdownMenu = Menu.Root;
export const DropdownMenuTrigger = Menu.Trigger;
export const DropdownMenuSub = Menu.Sub;

export function DropdownMenuShortcut({ className, ...props }: ComponentProps<'span'>) {
  return <span data-slot="dropdown-menu-shortcut" className={cn(menuClasses.shortcut, className)} {...props} />;
}

export function StyledDropdownMenuContent({
  minWidth,
  className,
  ...props
}: ComponentProps<typeof Menu.Content> & MenuWidth) {
  return (
    <Menu.Portal>
      <Menu.Content
        data-slot="dropdown-menu-content"
        sideOffset={4}
        collisionPadding={8}
        className={cn(styledMenuClasses.content, minWidth, className)}
        {...props}
      />
    </Menu.Portal>
  );
}

export function StyledDropdownMenuItem({
  variant = 'default',
  className,
  ...props
}: ComponentProps<typeof Menu.Item> & Pick<MenuItemLook, 'variant'>) {
  return (
    <Menu.Item
      data-slot="dropdown-menu-item"
      data-variant={variant}
      className={cn(styledMenuClasses.item, className)}
      {...props}
    />
  );
}

export function StyledDropdownMenuSeparator({ className, ...props }: ComponentProps<typeof Menu.Separator>) {
  return (
    <Menu.Separator
      data-slot="dropdown-menu-separator"
      className={cn(styledMenuClasses.separator, className)}
      {...props}
    />
  );
}

export function StyledDropdownMenuSubTrigger({
  className,
  children,
  ...props
}: ComponentProps<typeof Menu.SubTrigger>) {
  return (
    <Menu.SubTrigger
      data-slot="dropdown-menu-sub-trigger"
      className={cn(styledMenuClasses.subTrigger, className)}
      {...props}
    >
      {children}
      <ChevronRight className={styledMenuClasses.chevron} />
    </Menu.SubTrigger>
  );
}

export function StyledDropdownMenuSubContent({
  minWidth,
  className,
  ...props
}: ComponentProps<typeof Menu.SubContent> & MenuWidth) {
  return (
    <Menu.Portal>
      <Menu.SubContent
        data-slot="dropdown-menu-sub-content"
        sideOffset={-4}
        collisionPadding={8}
        className={cn(styledMenuClasses.subContent, minWidth, className)}
        {...props}
      />
    </Menu.Portal>
  );
}
