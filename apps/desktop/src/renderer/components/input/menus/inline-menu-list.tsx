/*
 * Draws an open menu above a point in the window, with its heading, rows, empty text and hint. It
 * holds no state: rows and the highlighted index come in as props, while mouse moves and clicks go
 * out through callbacks.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { Fragment, useLayoutEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import type { OpenMenu } from './use-inline-menu.ts';

/** A menu never begins closer to the right edge of the window, because the widest menu needs this much space. */
const ROOM = 288;

/**
 * `position` is in window coordinates. With y = 600 in a window 800 high, `bottom` is 208, so the
 * menu ends 8 pixels above the point, and a `maxHeight` of 584 leaves 8 pixels free at the top.
 * With x = 900 in a window 1000 wide, `left` is 712 instead of 890.
 */
export function InlineMenuList({ id, menu, query, rows, highlighted, position, onHighlight, onChoose }: OpenMenu) {
  const list = useRef<HTMLDivElement>(null);
  // Undefined if there are no rows. As a dependency of the effect, it makes the list scroll again
  // when a new query puts another row at the same index.
  const highlightedKey = rows[highlighted]?.key;

  useLayoutEffect(() => {
    // Scrolling to the first row itself could leave the section heading above it hidden, so the
    // list goes to its very top.
    if (highlighted === 0) list.current?.scrollTo({ top: 0 });
    else list.current?.querySelector('[aria-selected=true]')?.scrollIntoView({ block: 'nearest' });
  }, [highlighted, highlightedKey]);

  return createPortal(
    <div
      data-inline-menu
      onMouseDown={(event) => event.preventDefault()} // keeps the focus in the field
      style={{
        left: Math.min(Math.round(position.x) - 10, innerWidth - ROOM),
        bottom: innerHeight - Math.round(position.y) + 8,
        maxHeight: position.y - 16,
      }}
      className={cn(
        'popover-styled pointer-events-auto fixed z-dropdown flex flex-col overflow-hidden text-sm select-none',
        menu.className,
      )}
    >
      {menu.heading && (
        <p className="border-b border-border/50 px-3 py-1.5 text-xs text-muted-foreground">{menu.heading}</p>
      )}
      <div
        ref={list}
        id={id}
        role="listbox"
        aria-label={menu.name}
        className="max-h-[240px] scroll-py-1 overflow-y-auto p-1 empty:hidden"
      >
        {rows.map((row, index) => (
          <Fragment key={row.key}>
            {row.section && row.section !== rows[index - 1]?.section && (
              <p
                role="presentation"
                className="px-2 pt-1.5 pb-1 text-xs text-muted-foreground not-first:mt-1 not-first:border-t not-first:border-border/50"
              >
                {row.section}
              </p>
            )}
            <div
              id={`${id}-${index}`}
              role="option"
              aria-selected={index === highlighted}
              onMouseMove={() => onHighlight(index)}
              onClick={() => onChoose(row)}
              className="flex cursor-pointer items-center gap-2 rounded-md px-2 py-1.5 aria-selected:bg-foreground/5 [&>svg]:shrink-0"
            >
              {row.content}
            </div>
          </Fragment>
        ))}
      </div>
      {rows.length === 0 && query && (
        <p className={cn('px-3 py-2.5 text-xs text-muted-foreground', menu.isSearching && 'invisible')}>
          {menu.emptyText}
        </p>
      )}
      {menu.hint && <p className="border-t border-border/50 px-3 py-1.5 text-xs text-muted-foreground">{menu.hint}</p>}
    </div>,
    document.body,
  );
}
