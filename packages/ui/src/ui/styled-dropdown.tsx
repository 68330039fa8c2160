/*
 * Provides the dropdown menu: Radix's root and trigger, the compact rows and submenus from
 * `createStyledMenuParts`, and two forms of the content panel. The styled panel is the plain one
 * with more classes, so both share the portal, the spacing and the focus handling.
 */
import { DropdownMenu as Menu } from 'radix-ui';
import type { ComponentProps } from 'react';
import { cn } from '../lib/cn.ts';
import { menuClasses, type MenuWidth, styledMenuClasses } from './menu-classes.ts';
import { createStyledMenuParts } from './menu-parts.tsx';
import { useQuietReturn } from './use-quiet-return.ts';

export const DropdownMenu = Menu.Root;
export const DropdownMenuTrigger = Menu.Trigger;

/**
 * Created once when the module loads, so the component types stay the same between renders.
 */
export const dropdownMenuParts = createStyledMenuParts(Menu, 'dropdown-menu');

export const {
  MenuItem: StyledDropdownMenuItem,
  Separator: StyledDropdownMenuSeparator,
  Sub: DropdownMenuSub,
  SubTrigger: StyledDropdownMenuSubTrigger,
  SubContent: StyledDropdownMenuSubContent,
} = dropdownMenuParts;

export function DropdownMenuShortcut({ className, ...props }: ComponentProps<'span'>) {
  return <span data-slot="dropdown-menu-shortcut" className={cn(menuClasses.shortcut, className)} {...props} />;
}

export function DropdownMenuContent({ className, ...props }: ComponentProps<typeof Menu.Content>) {
  // The result of `useQuietReturn` is spread last, so it replaces props of the same name. The hook
  // is given the caller's props.
  return (
    <Menu.Portal>
      <Menu.Content
        data-slot="dropdown-menu-content"
        sideOffset={4}
        collisionPadding={8}
        className={cn(menuClasses.content, className)}
        {...props}
        {...useQuietReturn(props)}
      />
    </Menu.Portal>
  );
}

export function StyledDropdownMenuContent({
  minWidth,
  className,
  ...props
}: ComponentProps<typeof Menu.Content> & MenuWidth) {
  // These classes arrive as `className` and so come after `menuClasses.content`, with the caller's
  // own classes last.
  return <DropdownMenuContent className={cn(styledMenuClasses.content, minWidth, className)} {...props} />;
}
