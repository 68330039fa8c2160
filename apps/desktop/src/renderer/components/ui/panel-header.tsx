import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { ChevronDown } from 'lucide-react';
import type { ReactNode } from 'react';
import { useCompensateForStoplight } from '@/context/stoplight.tsx';
import { DropdownMenu, DropdownMenuTrigger, StyledDropdownMenuContent } from './styled-dropdown.tsx';

const BASE_PADDING = 16;
const STOPLIGHT_PADDING = 84;

export interface PanelHeaderProps {
  title?: string;
  badge?: ReactNode;
  /** Menu entries. If they are set, the title is a button that opens them. */
  titleMenu?: ReactNode;
  actions?: ReactNode;
  rightSidebarButton?: ReactNode;
  /**
   * Leaves space on the left for the controls in the window's corner. By default, the surrounding component decides
   * this.
   */
  compensateForStoplight?: boolean;
  paddingLeft?: number | string;
  className?: string;
  isRegeneratingTitle?: boolean;
}

export function PanelHeader({
  title,
  badge,
  titleMenu,
  actions,
  rightSidebarButton,
  compensateForStoplight,
  paddingLeft = BASE_PADDING,
  className,
  isRegeneratingTitle,
}: PanelHeaderProps) {
  const isInCorner = useCompensateForStoplight();
  const heading = (
    <div className={cn('flex min-w-0 items-center gap-1.5 transition-opacity duration-150', !title && 'opacity-0')}>
      {title && (
        <h1 className={cn('truncate text-sm font-semibold', isRegeneratingTitle && 'animate-shimmer')}>{title}</h1>
      )}
      {badge}
    </div>
  );
  return (
    <header className={cn('flex h-[50px] shrink-0 items-center', className)}>
      {/* This element and the controls on the right share the remaining width equally, so that the title is in the
          middle. */}
      <div
        className="flex-1 pr-[12px] transition-[min-width] duration-300 ease-out"
        style={{ minWidth: (compensateForStoplight ?? isInCorner) ? STOPLIGHT_PADDING : paddingLeft }}
      />
      <div className="flex min-w-0 justify-center select-none">
        {titleMenu ? (
          <DropdownMenu>
            <DropdownMenuTrigger
              aria-label={title ? undefined : 'メニュー'}
              className="focus-ring flex min-w-0 items-center gap-1 rounded-[6px] px-2 py-1 transition-colors hover:bg-foreground/4 data-[state=open]:bg-foreground/4"
            >
              {heading}
              <ChevronDown className="size-3.5 shrink-0 text-muted-foreground" />
            </DropdownMenuTrigger>
            <StyledDropdownMenuContent align="center" sideOffset={8}>
              {titleMenu}
            </StyledDropdownMenuContent>
          </DropdownMenu>
        ) : (
          heading
        )}
      </div>
      <div className="flex flex-1 items-center justify-end gap-[4px] pr-[8px] pl-[4px] *:shrink-0">
        {actions}
        {rightSidebarButton}
      </div>
    </header>
  );
}
