/*
 * Lays out the sidebar from top to bottom: the button for a new session, the scrolling navigation,
 * and the workspace switcher with the help menu. SidebarZone wraps them and connects the keyboard
 * handling, so key events from the controls inside bubble up to one handler. The middle part takes
 * the remaining height, which keeps the button and the footer in view while the rows scroll.
 */
import { Hint } from '@zorva-agent/ui/ui/tooltip.tsx';
import { memo, type ComponentProps } from 'react';
import { useActionLabel, useActionRegistry } from '@/actions/index.ts';
import { SquarePenRounded } from '@/components/icons/square-pen-rounded.tsx';
import { WorkspaceSwitcher } from '@/components/workspace/workspace-switcher.tsx';
import { onFirstClick } from '@/lib/first-click.ts';
import { HelpMenu } from './help-menu.tsx';
import { LeftSidebar } from './left-sidebar.tsx';
import { SidebarContextMenu } from './sidebar-menu.tsx';
import { useSidebarKeys } from './use-sidebar-keys.ts';

/**
 * Takes no props, so memo keeps a new render of the parent from reaching it.
 */
export const SidebarColumn = memo(function SidebarColumn() {
  return (
    <SidebarZone>
      <div className="pr-0.5 pl-2">
        <NewSessionButton />
      </div>
      <div className="scrollbar-hide min-h-0 flex-1 scroll-pt-2 scroll-pb-8 overflow-y-auto mask-t-from-[calc(100%-0.5rem)] mask-b-from-[calc(100%-24px)] pt-2 pr-0.5 pb-6 pl-2">
        <LeftSidebar />
      </div>
      <div className="flex items-center gap-1 pr-0.5 pb-2 pl-2">
        <WorkspaceSwitcher />
        <HelpMenu />
      </div>
    </SidebarZone>
  );
});

/**
 * The sidebar's outer element. It is a component of its own, so that a change of the focus zone does not redraw the
 * content. The space at the top is for the app menu.
 */
function SidebarZone(props: ComponentProps<'div'>) {
  // The ref and the key handler come from the same hook and belong on the same element.
  const { zoneRef, onKeyDown } = useSidebarKeys();
  // The props are spread last and would replace the class name or the handlers above. The column
  // passes just children.
  return (
    <div
      ref={zoneRef}
      data-focus-zone="sidebar"
      onKeyDown={onKeyDown}
      className="flex h-full flex-col pt-[56px]"
      {...props}
    />
  );
}

function NewSessionButton() {
  // The click and the hint use the same action id, so the shortcut shown is the one for what the
  // button does.
  const { execute } = useActionRegistry();
  const { hotkey } = useActionLabel('app.newChat');
  return (
    <Hint label={hotkey} side="right">
      <div>
        <SidebarContextMenu config={{ type: 'newSession' }}>
          <button
            type="button"
            onClick={onFirstClick(() => execute('app.newChat'))}
            className="focus-ring flex w-full items-center gap-2 rounded-[8px] bg-background px-2 py-[7px] text-[13px] leading-[19px] font-medium shadow-minimal transition-colors select-none hover:bg-foreground-2"
          >
            <SquarePenRounded className="size-[14px] shrink-0" />
            <span className="truncate">新しいセッション</span>
          </button>
        </SidebarContextMenu>
      </div>
    </Hint>
  );
}
