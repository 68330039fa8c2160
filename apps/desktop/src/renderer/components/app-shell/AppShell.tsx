import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { useAtomValue } from 'jotai';
import { useEffect } from 'react';
import { useAction } from '@/actions/index.ts';
import {
  focusModeToggleAtom,
  isFocusModeAtom,
  isSidebarVisibleAtom,
  navigatorRegion,
  sidebarRegion,
} from '@/atoms/layout.ts';
import { store } from '@/atoms/store.ts';
import { workspaceData, workspaceSettingsAtom } from '@/atoms/workspace-data.ts';
import { StoplightProvider } from '@/context/stoplight.tsx';
import { AppMenu } from './app-menu.tsx';
import { MainContentPanel } from './main-content-panel.tsx';
import { NavigatorPanel } from './navigator-panel.tsx';
import { RegionColumn, RegionHandle } from './region.tsx';
import { isRightSidebarInlineAtom, RightSidebar } from './right-sidebar.tsx';
import { SidebarColumn } from './sidebar/sidebar-column.tsx';
import { SidebarEditPopover } from './sidebar/sidebar-edit-popover.tsx';
import { useGlobalPaste } from './use-global-paste.ts';
import { WhatsNewOverlay } from './whats-new.tsx';

/**
 * The layout of the window: sidebar, navigator, main panel and right sidebar. Each of them reads its own data. A
 * panel's corner has a radius of 14 px at the window's edge, and 10 px beside another panel.
 */
export function AppShell() {
  const isFocusMode = useAtomValue(isFocusModeAtom);
  const hasSidebar = useAtomValue(isSidebarVisibleAtom) && !isFocusMode;
  const hasRightNeighbour = useAtomValue(isRightSidebarInlineAtom);
  useAction('view.toggleSidebar', () => store.set(isSidebarVisibleAtom, !store.get(isSidebarVisibleAtom)));
  useAction('view.toggleFocusMode', () => store.set(focusModeToggleAtom, !store.get(focusModeToggleAtom)));
  useGlobalPaste();
  useEffect(keepWorkspaceDataFresh, []);

  return (
    <div className="flex h-screen w-full overflow-clip">
      <AppMenuRow isShown={!isFocusMode} />
      <RegionColumn name="sidebar" region={sidebarRegion} isShown={hasSidebar}>
        <SidebarColumn />
      </RegionColumn>
      {hasSidebar && <RegionHandle region={sidebarRegion} label="サイドバーの幅" />}
      <div className="flex min-w-0 flex-1 p-[6px]">
        <RegionColumn
          name="navigator"
          region={navigatorRegion}
          isShown={!isFocusMode}
          className="rounded-l-[14px] rounded-r-[10px] bg-background shadow-middle"
        >
          <NavigatorPanel />
        </RegionColumn>
        {!isFocusMode && <RegionHandle region={navigatorRegion} label="リストの幅" className="mx-[2.5px]" />}
        <main
          className={cn(
            'min-w-0 flex-1 overflow-clip bg-background shadow-middle',
            isFocusMode ? 'rounded-l-[14px]' : 'rounded-l-[10px]',
            hasRightNeighbour ? 'rounded-r-[10px]' : 'rounded-r-[14px]',
          )}
        >
          <StoplightProvider value={isFocusMode}>
            <MainContentPanel />
          </StoplightProvider>
        </main>
        <RightSidebar />
      </div>
      <SidebarEditPopover />
      <WhatsNewOverlay />
    </div>
  );
}

/**
 * The row with the app menu, at the height of the panels' headers. If the sidebar is hidden, the row covers the header
 * of the navigator, but not the button in that header.
 */
function AppMenuRow({ isShown }: { isShown: boolean }) {
  const sidebarWidth = useAtomValue(sidebarRegion.widthAtom);
  const roomInNavigator = useAtomValue(navigatorRegion.widthAtom) - 40;
  const end = useAtomValue(isSidebarVisibleAtom) ? sidebarWidth : Math.min(sidebarWidth, roomInNavigator);
  return (
    <div
      inert={!isShown}
      className={cn(
        'pointer-events-none fixed top-[6px] left-[12px] z-panel flex h-[50px] items-center transition-opacity duration-200',
        !isShown && 'opacity-0',
      )}
      style={{ width: end - 12 }}
    >
      <AppMenu />
    </div>
  );
}

/** Keeps the workspace's data up to date even if nothing shows it, because commands read it too. */
function keepWorkspaceDataFresh() {
  const atoms = [workspaceSettingsAtom, ...Object.values(workspaceData).map(({ valueAtom }) => valueAtom)];
  const endings = atoms.map((each) => store.sub(each, () => {}));
  return () => endings.forEach((end) => end());
}
