import { Hint } from '@zorva-agent/ui/ui/tooltip.tsx';
import { ChevronLeft, ChevronRight } from 'lucide-react';
import { useRef } from 'react';
import { getHotkeyDisplay } from '@/actions/index.ts';
import { ZorvaAgentsSymbol } from '@/components/icons/zorva-agents-symbol.tsx';
import { DropdownMenu, DropdownMenuTrigger, StyledDropdownMenuContent } from '@/components/ui/styled-dropdown.tsx';
import { TopBarButton } from '@/components/ui/top-bar-button.tsx';
import { useNavigation } from '@/context/navigation.tsx';
import { AppMenuEntries, ChooseContext } from './app-menu-entries.tsx';

/** The window's only menu, and the buttons for going back and forward. */
export function AppMenu() {
  const { canGoBack, canGoForward, goBack, goForward } = useNavigation();
  return (
    <div className="flex w-full items-center">
      <MenuButton />
      <div className="pointer-events-auto ml-auto flex gap-0.5 text-foreground/70">
        <Hint side="bottom" label={`Back ${getHotkeyDisplay('nav.goBackAlt')}`}>
          <TopBarButton aria-label="Go back" disabled={!canGoBack} onClick={goBack}>
            <ChevronLeft className="size-[18px]" strokeWidth={1.75} />
          </TopBarButton>
        </Hint>
        <Hint side="bottom" label={`Forward ${getHotkeyDisplay('nav.goForwardAlt')}`}>
          <TopBarButton aria-label="Go forward" disabled={!canGoForward} onClick={goForward}>
            <ChevronRight className="size-[18px]" strokeWidth={1.75} />
          </TopBarButton>
        </Hint>
      </div>
    </div>
  );
}

/**
 * The button that opens the menu. When the menu closes, the element that was focused before gets the focus back. The
 * chosen command runs after that, because editing commands act on the focused element.
 */
function MenuButton() {
  const giveFocusBack = useRef<() => void>(null);
  const chosen = useRef<() => unknown>(null);

  function afterClose(event: Event): void {
    const command = chosen.current;
    chosen.current = null;
    event.preventDefault();
    giveFocusBack.current?.();
    command?.();
  }

  return (
    <DropdownMenu onOpenChange={(isOpen) => isOpen && (giveFocusBack.current = rememberFocus())}>
      <DropdownMenuTrigger asChild>
        <TopBarButton aria-label="Zorva menu" className="pointer-events-auto">
          <ZorvaAgentsSymbol className="h-4 text-accent" />
        </TopBarButton>
      </DropdownMenuTrigger>
      <StyledDropdownMenuContent align="start" minWidth="min-w-56" onCloseAutoFocus={afterClose}>
        <ChooseContext value={(command) => (chosen.current = command)}>
          <AppMenuEntries />
        </ChooseContext>
      </StyledDropdownMenuContent>
    </DropdownMenu>
  );
}

function rememberFocus(): () => void {
  const element = document.activeElement;
  const selection = getSelection();
  // Remembers only a selection outside a text field, because text fields keep their own selection.
  const range = selection?.rangeCount && !element?.matches('input, textarea') && selection.getRangeAt(0).cloneRange();
  return () => {
    if (range) {
      selection.removeAllRanges();
      selection.addRange(range);
    }
    // Comes last, because a selection in the message field also moves the focus there.
    if (element instanceof HTMLElement) element.focus({ preventScroll: true });
  };
}
