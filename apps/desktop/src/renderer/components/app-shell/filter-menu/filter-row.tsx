/*
 * Draws one filter as a menu row and turns the user's choices into calls of setMode. A filter
 * without a mode is a plain item that a click includes; a filter with a mode is a submenu trigger
 * that a click removes, and its submenu switches between the modes. Because these are different
 * elements, the row also has to carry the focus from the old one to the new one. The icon and name
 * are drawn by a separate component, which the tree also uses for labels that have children.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { Check, Trash2, X } from 'lucide-react';
import { useRef, type HTMLAttributes, type ReactNode, type SyntheticEvent } from 'react';
import type { FilterMode } from '@/atoms/view-filters.ts';
import { LabelIcon } from '@/components/entities/label-icon.tsx';
import { StatusGlyph } from '@/components/entities/session-statuses.tsx';
import {
  DropdownMenuSub,
  StyledDropdownMenuItem,
  StyledDropdownMenuSeparator,
  StyledDropdownMenuSubContent,
  StyledDropdownMenuSubTrigger,
} from '@/components/ui/styled-dropdown.tsx';
import type { Chips, FilterTarget } from './use-chips.ts';

const MODES = {
  include: { title: '含める', Icon: Check, badge: 'bg-foreground/8 text-foreground' },
  exclude: { title: '除外', Icon: X, badge: 'bg-destructive/12 text-destructive' },
};

/**
 * The HTML onSelect is about selecting text. It is left out, since the row sets the onSelect of
 * the menu item itself.
 */
interface FilterRowProps extends Omit<HTMLAttributes<HTMLElement>, 'onSelect'> {
  chips: Chips;
  target: FilterTarget;
}

/** A click turns the filter on or off. While the filter is on, the row has a submenu with its modes. */
export function FilterRow({ chips, target, ...props }: FilterRowProps) {
  // A pinned filter has no mode here, so it always takes the first branch below: a disabled item
  // with a check mark.
  const mode = chips.modeOf(target);
  const isPinned = chips.isPinned(target);

  // Turning the filter on or off replaces the row's element. If the old element had the focus, the new one gets it.
  const takesFocus = useRef(false);
  // This function is new at each render, so React calls it again each time, with null for the old
  // one. The flag is therefore reset at once, and the focus is requested only one time per choice.
  // The microtask delays it until the running update is done.
  const ref = (element: HTMLElement | null) => {
    if (!element || !takesFocus.current) return;
    takesFocus.current = false;
    queueMicrotask(() => element.focus());
  };
  const choose = (next: FilterMode | undefined) => (event: Event | SyntheticEvent) => {
    // Keeps the menu open after a choice, and keeps a click on the submenu trigger from opening
    // the submenu of a filter that is being removed.
    event.preventDefault();
    // Changing from include to exclude keeps the same trigger, so no focus has to move. Going from
    // no mode to include, or from a mode to none, replaces the element. If the user is in the text
    // field, the focus stays there.
    takesFocus.current = !(mode && next) && !document.activeElement?.matches('input');
    // The flag above must be set before this call, because the call leads to the render that
    // attaches the new element.
    chips.setMode(target, next);
  };

  if (!mode) {
    return (
      <StyledDropdownMenuItem {...props} ref={ref} disabled={isPinned} onSelect={choose('include')}>
        <TargetLine target={target}>{isPinned && <Check />}</TargetLine>
      </StyledDropdownMenuItem>
    );
  }
  return (
    <DropdownMenuSub>
      <StyledDropdownMenuSubTrigger {...props} ref={ref} onClick={choose(undefined)}>
        <TargetLine target={target}>
          <FilterModeBadge mode={mode} />
        </TargetLine>
      </StyledDropdownMenuSubTrigger>
      <StyledDropdownMenuSubContent>
        {(['include', 'exclude'] as const).map((choice) => {
          const { title, Icon } = MODES[choice];
          return (
            <StyledDropdownMenuItem
              key={choice}
              className={cn(choice === mode && 'bg-foreground/5')}
              onSelect={choose(choice)}
            >
              <Icon />
              {title}
            </StyledDropdownMenuItem>
          );
        })}
        <StyledDropdownMenuSeparator />
        <StyledDropdownMenuItem onSelect={choose(undefined)}>
          <Trash2 />
          クリア
        </StyledDropdownMenuItem>
      </StyledDropdownMenuSubContent>
    </DropdownMenuSub>
  );
}

/** Shows the icon and the name of a status or label in one row. The children are at the end of the row. */
export function TargetLine({ target, children }: { target: FilterTarget; children: ReactNode }) {
  // Only search results give a label a parent path. In the tree, the position of the label already
  // shows it, and the span stays empty.
  return (
    <>
      <span className="flex size-3.5 shrink-0 items-center justify-center">
        {target.kind === 'statuses' ? (
          <StatusGlyph statusId={target.id} />
        ) : (
          <LabelIcon
            label={target.label}
            size="md"
            className="size-2!"
            hasChildren={Boolean(target.label.children?.length)}
          />
        )}
      </span>
      <span className="min-w-0 flex-1 truncate">
        {target.kind === 'labels' && <span className="text-muted-foreground">{target.parentPath}</span>}
        {target.name}
      </span>
      {children}
    </>
  );
}

function FilterModeBadge({ mode }: { mode: FilterMode }) {
  const { title, Icon, badge } = MODES[mode];
  return (
    <span
      role="img"
      aria-label={title}
      className={cn('flex size-4 shrink-0 items-center justify-center rounded-[4px]', badge)}
    >
      <Icon className="size-2.5! text-current" strokeWidth={3} />
    </span>
  );
}
