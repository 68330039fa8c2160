/*
 * Builds menu components from Radix primitives, so that dropdown and context menus share their
 * rows and looks. `createStyledMenuParts` takes the rows of `createMenuRows` with the compact
 * classes and adds the submenu parts. `family` becomes the start of each `data-slot`.
 */
import { ChevronRight } from 'lucide-react';
import type { ContextMenu, DropdownMenu } from 'radix-ui';
import type { ComponentProps } from 'react';
import { cn } from '../lib/cn.ts';
import { menuClasses, type MenuItemLook, type MenuWidth, styledMenuClasses } from './menu-classes.ts';

export type MenuPrimitives = typeof DropdownMenu | typeof ContextMenu;

/** Creates the rows that every menu needs, from the primitives of a dropdown menu or a context menu. */
export function createMenuRows(Menu: MenuPrimitives, family: string, classes = menuClasses) {
  // Each call creates new component types. Call it once per menu kind outside rendering, or React
  // would remount the rows on every render.
  return {
    // `inset || undefined` leaves the attribute out when false. React would write
    // `data-inset="false"`, and the `data-inset:` classes match whenever the attribute is present.
    MenuItem: ({
      inset,
      variant = 'default',
      className,
      ...props
    }: ComponentProps<typeof Menu.Item> & MenuItemLook) => (
      <Menu.Item
        data-slot={`${family}-item`}
        data-inset={inset || undefined}
        data-variant={variant}
        className={cn(classes.item, className)}
        {...props}
      />
    ),

    Separator: ({ className, ...props }: ComponentProps<typeof Menu.Separator>) => (
      <Menu.Separator data-slot={`${family}-separator`} className={cn(classes.separator, className)} {...props} />
    ),

    SubTrigger: ({
      inset,
      className,
      children,
      ...props
    }: ComponentProps<typeof Menu.SubTrigger> & Pick<MenuItemLook, 'inset'>) => (
      <Menu.SubTrigger
        data-slot={`${family}-sub-trigger`}
        data-inset={inset || undefined}
        className={cn(classes.subTrigger, className)}
        {...props}
      >
        {children}
        <ChevronRight className={classes.chevron} />
      </Menu.SubTrigger>
    ),
  };
}

export function createStyledMenuParts(Menu: MenuPrimitives, family: string) {
  return {
    ...createMenuRows(Menu, family, styledMenuClasses),
    Sub: Menu.Sub,

    // The portal keeps the scrolling parent menu from clipping the submenu. The offset of -4 lets
    // the two overlap by 4 pixels.
    SubContent: ({ minWidth, className, ...props }: ComponentProps<typeof Menu.SubContent> & MenuWidth) => (
      <Menu.Portal>
        <Menu.SubContent
          data-slot={`${family}-sub-content`}
          sideOffset={-4}
          collisionPadding={8}
          className={cn(styledMenuClasses.subContent, minWidth, className)}
          {...props}
        />
      </Menu.Portal>
    ),
  };
}
