/*
 * Builds the compact menu components for a dropdown or context menu from the Radix primitives
 * passed in. The caller supplies the root, trigger and main content, and gets back an item, a
 * separator, and the trigger and panel of a submenu. All of them take their look from
 * `styledMenuClasses`.
 */
import { ChevronRight } from 'lucide-react';
import type { ContextMenu, DropdownMenu } from 'radix-ui';
import type { ComponentProps } from 'react';
import { cn } from '../lib/cn.ts';
import { type MenuItemLook, type MenuWidth, styledMenuClasses } from './menu-classes.ts';

/** The compact parts that a dropdown and a context menu have alike, made of either's primitives. */
export function createStyledMenuParts(Menu: typeof DropdownMenu | typeof ContextMenu, family: string) {
  return {
    // The variant is written as a data attribute because the destructive colours are chosen by
    // `data-[variant=destructive]` classes. Props are spread last, so a caller can replace the
    // attributes set here.
    Item: ({ inset, variant = 'default', className, ...props }: ComponentProps<typeof Menu.Item> & MenuItemLook) => (
      <Menu.Item
        data-slot={`${family}-item`}
        data-inset={inset || undefined}
        data-variant={variant}
        className={cn(styledMenuClasses.item, className)}
        {...props}
      />
    ),

    Separator: ({ className, ...props }: ComponentProps<typeof Menu.Separator>) => (
      <Menu.Separator
        data-slot={`${family}-separator`}
        className={cn(styledMenuClasses.separator, className)}
        {...props}
      />
    ),

    // Children are taken out of the props so that the arrow can follow them, and `ml-auto` pushes
    // it to the right edge.
    SubTrigger: ({ className, children, ...props }: ComponentProps<typeof Menu.SubTrigger>) => (
      <Menu.SubTrigger
        data-slot={`${family}-sub-trigger`}
        className={cn(styledMenuClasses.subTrigger, className)}
        {...props}
      >
        {children}
        <ChevronRight className={styledMenuClasses.chevron} />
      </Menu.SubTrigger>
    ),

    // `minWidth` is a class, not a length, and stands before `className`.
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
