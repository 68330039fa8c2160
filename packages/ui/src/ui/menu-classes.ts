// The look of every dropdown and context menu.

const surface = 'popover-styled z-dropdown min-w-32 p-1 font-sans outline-hidden';

const row = [
  'relative flex cursor-default items-center gap-2 rounded-[4px] px-2 py-1.5 text-sm outline-hidden select-none',
  'data-disabled:pointer-events-none data-disabled:opacity-50 data-inset:pl-8',
  '[&_svg]:pointer-events-none [&_svg]:shrink-0',
].join(' ');

// `:where` has no specificity, so these rules do not override an icon's own size or colour.
const plainRow = `${row} focus:bg-foreground/5 [:where(&>svg)]:size-4 [:where(&>svg)]:text-muted-foreground`;
const styledRow = `${row} pr-3 [:where(&>svg)]:size-3.5`;

const scrolling = 'max-h-(--radix-popper-available-height) overflow-x-hidden overflow-y-auto';
const destructive = 'data-[variant=destructive]:text-destructive data-[variant=destructive]:[&_svg]:text-destructive!';

export const menuClasses = {
  content: `${surface} ${scrolling}`,
  subContent: `${surface} ${scrolling}`,
  item: `${plainRow} ${destructive} data-[variant=destructive]:focus:bg-destructive/10 dark:data-[variant=destructive]:focus:bg-destructive/20`,
  checkableItem: `${plainRow} pl-8`,
  indicator: 'pointer-events-none absolute left-2 flex size-3.5 items-center justify-center',
  subTrigger: `${plainRow} data-[state=open]:bg-foreground/5`,
  chevron: 'ml-auto',
  label: 'px-2 py-1.5 text-sm font-medium data-inset:pl-8',
  separator: '-mx-1 my-1 h-px shrink-0 bg-border',
  shortcut: 'ml-auto pl-4 text-xs tracking-widest text-muted-foreground',
};

const column = 'flex w-fit flex-col gap-0.5 whitespace-nowrap';

/** The compact style, which most menus use. */
export const styledMenuClasses = {
  ...menuClasses,
  content: `${surface} ${scrolling} ${column} max-w-(--radix-popper-available-width) min-w-40`,
  // A submenu cannot move sideways to stay in the window, so its width is limited.
  subContent: `${surface} ${scrolling} ${column} max-w-[min(24rem,var(--radix-popper-available-width))] min-w-36`,
  item: `${styledRow} ${destructive} hover:bg-foreground/3 focus:bg-foreground/3`,
  subTrigger: `${styledRow} pr-1.5 hover:bg-foreground/10 focus:bg-foreground/10 data-[state=open]:bg-foreground/10`,
  chevron: 'ml-auto size-3.5 text-muted-foreground',
  separator: '-mx-1 my-0.5 h-px shrink-0 bg-foreground/10',
};

export interface MenuItemLook {
  variant?: 'default' | 'destructive';
  /** Aligns the row with rows that have a check mark. */
  inset?: boolean;
}

export interface MenuWidth {
  /** A class, such as "min-w-48". */
  minWidth?: string;
}
