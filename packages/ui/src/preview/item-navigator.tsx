/*
 * Lets the user step through a list of files or pick one from a menu. The parent owns the
 * selection: clicks only report an index through `onSelect`, and the display changes when a new
 * `activeIndex` arrives.
 */
import { Check, ChevronLeft, ChevronRight } from 'lucide-react';
import { cn } from '../lib/cn.ts';
import { IconButton, TextButton } from '../ui/buttons.tsx';
import {
  DropdownMenu,
  DropdownMenuTrigger,
  StyledDropdownMenuContent,
  StyledDropdownMenuItem,
} from '../ui/styled-dropdown.tsx';

/** One file of a preview. */
export interface PreviewItem {
  src: string;
  /**
   * If this is missing or empty, a number is shown instead.
   */
  label?: string;
}

export function ItemNavigator({
  items,
  activeIndex,
  onSelect,
  size = 'sm',
}: {
  items: PreviewItem[];
  activeIndex: number;
  onSelect: (index: number) => void;
  size?: 'sm' | 'md';
}) {
  // With fewer than two items there is nothing to choose.
  if (items.length < 2) return null;
  const arrow = size === 'sm' ? 'size-[22px]' : undefined;
  // The arrows are disabled at both ends, so they never report an index outside the list.
  // Positions count from 1 on the screen: without a label, index 0 of 3 reads "1 / 3" on the
  // button and "Item 1" in the menu.
  return (
    <div className="flex items-center gap-0.5">
      <IconButton
        title="Previous item"
        className={arrow}
        disabled={activeIndex === 0}
        onClick={() => onSelect(activeIndex - 1)}
      >
        <ChevronLeft />
      </IconButton>
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <TextButton
            title="Select item"
            className={cn(
              'justify-center bg-background shadow-minimal',
              size === 'sm' ? 'h-[22px] w-[112px]' : 'h-[28px] w-[144px]',
            )}
          >
            <span className="max-w-[120px] truncate">
              {items[activeIndex]?.label || `${activeIndex + 1} / ${items.length}`}
            </span>
          </TextButton>
        </DropdownMenuTrigger>
        <StyledDropdownMenuContent align="center" className="z-floating-menu max-h-64">
          {items.map(({ label }, index) => (
            <StyledDropdownMenuItem key={index} className="justify-between" onSelect={() => onSelect(index)}>
              {label || `Item ${index + 1}`}
              {index === activeIndex && <Check />}
            </StyledDropdownMenuItem>
          ))}
        </StyledDropdownMenuContent>
      </DropdownMenu>
      <IconButton
        title="Next item"
        className={arrow}
        disabled={activeIndex === items.length - 1}
        onClick={() => onSelect(activeIndex + 1)}
      >
        <ChevronRight />
      </IconButton>
    </div>
  );
}
