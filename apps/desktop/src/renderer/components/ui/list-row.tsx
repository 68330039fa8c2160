import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { MoreHorizontal } from 'lucide-react';
import { useState, type ComponentProps, type ReactNode } from 'react';
import { ContextMenuProvider, DropdownMenuProvider } from './menu-context.tsx';
import { ContextMenu, ContextMenuTrigger, StyledContextMenuContent } from './styled-context-menu.tsx';
import { DropdownMenu, DropdownMenuTrigger, StyledDropdownMenuContent } from './styled-dropdown.tsx';

interface ListRowProps extends Omit<ComponentProps<'div'>, 'contextMenu'> {
  /**
   * The avatar covers a part of the row's button, but is not inside it. So the avatar can be a button itself. If it is
   * not, a click on the avatar selects the row.
   */
  avatar: ReactNode;
  isSelected: boolean;
  /** Set for the first row of a group. It has no separating line above it. */
  isFirst?: boolean;
  /** Set if several rows are selected and this is one of them. */
  isMarked?: boolean;
  /** Menu entries, for the button with the three dots and for the context menu. */
  menu?: ReactNode;
  /** Replaces `menu` in the context menu. */
  contextMenu?: ReactNode;
  onContextMenuOpenChange?: (isOpen: boolean) => void;
  /** Replaces the button with the three dots. */
  accessory?: ReactNode;
  buttonProps?: ComponentProps<'button'>;
}

/**
 * A row of the navigator, for a session, a source, a skill or a settings page. If its `role` is "row", the button, the
 * avatar and the controls on the right are its three cells.
 */
export function ListRow({
  avatar,
  isSelected,
  isFirst,
  isMarked,
  menu,
  contextMenu = menu,
  onContextMenuOpenChange,
  accessory,
  buttonProps,
  className,
  children,
  ...props
}: ListRowProps) {
  const [isContextMenuOpen, setContextMenuOpen] = useState(false);
  const cellRole = props.role === 'row' ? 'gridcell' : undefined;
  const changeContextMenu = (isOpen: boolean) => {
    setContextMenuOpen(isOpen);
    onContextMenuOpenChange?.(isOpen);
  };
  return (
    <div data-selected={isSelected || undefined} className={cn('group/row px-2 select-none', className)} {...props}>
      {!isFirst && (
        <div className="mr-2 ml-10 h-px bg-foreground/6 group-hover/row:invisible group-data-selected/row:invisible [:is(:hover,[data-selected])+*>&]:invisible" />
      )}
      <ContextMenu modal onOpenChange={changeContextMenu}>
        <ContextMenuTrigger asChild disabled={!contextMenu}>
          <div className="relative">
            {isMarked && <div className="absolute inset-y-1 -left-2 w-0.5 rounded-r-full bg-accent" />}
            <button
              type="button"
              role={cellRole}
              aria-current={(isSelected && !cellRole) || undefined}
              {...buttonProps}
              className={cn(
                'flex w-full min-w-0 flex-col gap-1.5 rounded-[8px] py-3 pr-3 pl-10 text-left text-sm ring-ring outline-none ring-inset focus-visible:ring-1',
                isSelected || isMarked
                  ? 'bg-foreground/5 group-hover/row:bg-foreground/7'
                  : 'transition-colors duration-75 group-hover/row:bg-foreground/3',
                isContextMenuOpen && !isSelected && 'bg-foreground/3',
                buttonProps?.className,
              )}
            >
              {children}
            </button>
            <div
              role={cellRole}
              className="pointer-events-none absolute top-3 left-2.5 flex size-5 items-center justify-center [&_button]:pointer-events-auto"
            >
              {avatar}
            </div>
            <div role={cellRole} className="absolute top-2.5 right-2 flex">
              {accessory || (menu && <MoreButton isShown={isContextMenuOpen}>{menu}</MoreButton>)}
            </div>
          </div>
        </ContextMenuTrigger>
        <StyledContextMenuContent>
          <ContextMenuProvider>{contextMenu}</ContextMenuProvider>
        </StyledContextMenuContent>
      </ContextMenu>
    </div>
  );
}

/** The title of a row. It has at most two lines, and leaves space for the button beside it. */
export function ListRowTitle({ className, ...props }: ComponentProps<'span'>) {
  return <span className={cn('line-clamp-2 pr-6 leading-5 font-medium wrap-anywhere', className)} {...props} />;
}

export function ListBadge({ className, ...props }: ComponentProps<'span'>) {
  return (
    <span
      className={cn(
        'inline-flex h-[18px] shrink-0 items-center rounded-[4px] bg-foreground/5 px-1.5 text-[10px] font-medium whitespace-nowrap text-foreground/70',
        className,
      )}
      {...props}
    />
  );
}

function MoreButton({ isShown, children }: { isShown: boolean; children: ReactNode }) {
  return (
    <DropdownMenu modal>
      {/* Tab skips this button, so that a long list has only one stop for each row. The menu key opens the same
          menu. */}
      <DropdownMenuTrigger
        tabIndex={-1}
        aria-label="その他の操作"
        className={cn(
          'flex size-6 items-center justify-center rounded-[6px] text-muted-foreground opacity-0 outline-none group-hover/row:opacity-100 hover:bg-foreground/8 hover:text-foreground focus-visible:opacity-100 data-[state=open]:bg-foreground/8 data-[state=open]:opacity-100',
          isShown && 'opacity-100',
        )}
      >
        <MoreHorizontal className="size-4" />
      </DropdownMenuTrigger>
      <StyledDropdownMenuContent align="end">
        <DropdownMenuProvider>{children}</DropdownMenuProvider>
      </StyledDropdownMenuContent>
    </DropdownMenu>
  );
}
