/*
 * Shows the model in use on a toolbar button, and opens a menu to change the model and the
 * thinking level. The connection found by `useEffectiveConnection` supplies a possible fixed
 * model, the displayed name and `canThink`, so the button and the menu rest on the same lookup.
 * The open state is held here because the tooltip is rendered only while the menu is closed.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { Tooltip, TooltipContent, TooltipTrigger } from '@zorva-agent/ui/ui/tooltip.tsx';
import { useAtomValue } from 'jotai';
import { ChevronDown, CircleAlert } from 'lucide-react';
import { useState } from 'react';
import { showConnectionIconsAtom } from '@/atoms/connections.ts';
import { ConnectionIcon } from '@/components/entities/connection-icon.tsx';
import { DropdownMenu, DropdownMenuTrigger, StyledDropdownMenuContent } from '@/components/ui/styled-dropdown.tsx';
import type { FreeFormInputProps } from '../composer-props.ts';
import { TOOLBAR_BUTTON } from './context-badge.tsx';
import { describeModel, fixedModelOf } from './model-choices.ts';
import { ModelChoice, ThinkingChoice, TokenFooter } from './model-menu.tsx';
import { useEffectiveConnection } from './use-effective-connection.ts';

export function ModelPicker(props: FreeFormInputProps) {
  const { currentModel = '', currentConnection, connectionUnavailable } = props;
  const [isOpen, setIsOpen] = useState(false);
  const { connections, connection } = useEffectiveConnection(currentConnection);
  // An icon tells connections apart, so it takes the setting and at least two connections. The
  // same flag decides whether the tooltip names the connection. The hook stands left of `&&`, so
  // it runs on each render.
  const showsIcon = useAtomValue(showConnectionIconsAtom) && connections.length > 1;
  // A fixed model wins over `currentModel` and removes the chevron from the button, but the menu
  // still opens.
  const fixedModel = fixedModelOf(connection);
  // For an unavailable connection, the description rests on the model alone. The button then shows
  // "Unavailable" instead of `name`, but `canThink` still reaches the menu.
  const { name, canThink } = describeModel(fixedModel ?? currentModel, connectionUnavailable ? undefined : connection);

  return (
    <DropdownMenu open={isOpen} onOpenChange={setIsOpen}>
      <Tooltip>
        <TooltipTrigger asChild>
          <DropdownMenuTrigger
            className={cn(
              TOOLBAR_BUTTON,
              'min-w-7 gap-1 overflow-hidden',
              connectionUnavailable && 'text-destructive-text',
            )}
          >
            <span className="sr-only">モデル</span>
            {connectionUnavailable ? (
              <>
                <CircleAlert className="size-3.5 shrink-0" />
                <span className="truncate">Unavailable</span>
              </>
            ) : (
              <>
                {showsIcon && connection && <ConnectionIcon connection={connection} size={14} />}
                <span className="max-w-[180px] truncate">{name || '接続なし'}</span>
                {!fixedModel && <ChevronDown className="size-3 shrink-0 opacity-50 @max-[400px]/bar:hidden" />}
              </>
            )}
          </DropdownMenuTrigger>
        </TooltipTrigger>
        {!isOpen && (
          <TooltipContent side="top">
            モデル{showsIcon && connection && <span className="ml-1.5 opacity-70">{connection.name}</span>}
          </TooltipContent>
        )}
      </Tooltip>
      <StyledDropdownMenuContent side="top" align="end" sideOffset={8} className="max-w-[320px] min-w-[260px]">
        <ModelChoice {...props} />
        <ThinkingChoice {...props} canThink={canThink} />
        <TokenFooter {...props.contextStatus} />
      </StyledDropdownMenuContent>
    </DropdownMenu>
  );
}
