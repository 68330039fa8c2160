/*
 * Shows the metadata panel of the open session beside the chat, either in a resizable column or in
 * a modal drawer. Small atoms combine the stored open flag, the current session and the overlay
 * mode, and RightSidebar picks the form from them. Both forms draw the same SessionInfo, and both
 * close by setting the open flag to false, after which the exit animation runs. An effect also
 * clears the flag when no session is left, so the sidebar does not reappear by itself with the
 * next one.
 */
import { isComposing } from '@zorva-agent/ui/lib/composition.ts';
import { ErrorBoundary } from '@zorva-agent/ui/ui/error-boundary.tsx';
import { atom, useAtomValue, useSetAtom } from 'jotai';
import { AnimatePresence, motion, useIsPresent } from 'motion/react';
import { Dialog as Primitive } from 'radix-ui';
import { useEffect, useRef } from 'react';
import { isOverlayModeAtom, isRightSidebarOpenAtom, rightSidebarRegion } from '@/atoms/layout.ts';
import { navigationStateAtom } from '@/atoms/navigation.ts';
import { SessionMetadataPanel } from '@/components/chat/session-metadata-panel.tsx';
import { PanelLeftRounded } from '@/components/icons/panel-left-rounded.tsx';
import { Dialog, DialogTitle } from '@/components/ui/dialog.tsx';
import { HeaderIconButton } from '@/components/ui/header-icon-button.tsx';
import { ReturnsToComposer } from '@/components/ui/returns-to-composer.tsx';
import { useFocusContext } from '@/context/focus.tsx';
import { historyAtom } from '@/context/navigation/views.ts';
import { t } from '@/i18n/index.ts';
import { reportCrash } from '@/lib/crash-reports.ts';
import { RegionColumn, RegionHandle, springTransition } from './region.tsx';

/**
 * Both the width in pixels and the distance of the slide: from x = 316, where the drawer is just
 * past the right edge, to x = 0.
 */
const DRAWER_WIDTH = 316;

const isAddressAppliedAtom = atom((get) => get(historyAtom).entries.length > 0);
/**
 * Undefined outside the sessions navigator, and also in a session list where no session is open.
 */
const sessionIdAtom = atom((get) => {
  const state = get(navigationStateAtom);
  return state.navigator === 'sessions' ? state.details?.sessionId : undefined;
});
/**
 * A boolean of its own, so that going from one session to another does not redraw the components
 * that just ask whether there is one.
 */
const hasSessionAtom = atom((get) => Boolean(get(sessionIdAtom)));
/**
 * The flag alone is not enough: it can still be true for a moment after the session is gone, until
 * the effect in RightSidebar clears it.
 */
const isShownAtom = atom((get) => get(isRightSidebarOpenAtom) && get(hasSessionAtom));
export const isRightSidebarInlineAtom = atom((get) => get(isShownAtom) && !get(isOverlayModeAtom));

/** The notes and files of the current session. They are in a column, or in a drawer if the window is narrow. */
export function RightSidebar() {
  const isShown = useAtomValue(isShownAtom);
  const hasSession = useAtomValue(hasSessionAtom);
  const isAddressApplied = useAtomValue(isAddressAppliedAtom);
  const isOverlayMode = useAtomValue(isOverlayModeAtom);
  const setOpen = useSetAtom(isRightSidebarOpenAtom);
  const close = () => setOpen(false);

  // Closes the sidebar if there is no session. Waits until the window's address is applied, because every window starts
  // without a session.
  useEffect(() => {
    // Without the first condition, a window that starts with the sidebar open would close it
    // before its session is known.
    if (isAddressApplied && !hasSession) setOpen(false);
  }, [isAddressApplied, hasSession, setOpen]);

  // The session check is outside AnimatePresence, so losing the session removes the drawer at
  // once. A normal close keeps AnimatePresence mounted, and the drawer can slide out. With
  // `initial={false}`, a sidebar that is already open when the window becomes narrow appears as a
  // drawer without sliding in.
  if (isOverlayMode)
    return hasSession && <AnimatePresence initial={false}>{isShown && <Drawer onClose={close} />}</AnimatePresence>;
  return (
    <>
      {isShown && (
        <RegionHandle region={rightSidebarRegion} label="右サイドバーの幅" isReversed className="mx-[2.5px]" />
      )}
      <RegionColumn
        name="right-sidebar"
        region={rightSidebarRegion}
        isShown={isShown}
        skipsAnimation={!hasSession}
        className="rounded-l-[10px] rounded-r-[14px] bg-background shadow-middle"
      >
        {/* The content is removed after the sidebar has closed, so that it no longer watches a folder. */}
        <AnimatePresence>
          {isShown && (
            <motion.div exit={{ opacity: 0 }} className="h-full">
              <SessionInfo onClose={close} />
            </motion.div>
          )}
        </AnimatePresence>
      </RegionColumn>
    </>
  );
}

/** The drawer is on the same layer as the panels, so that its menus, tooltips and dialogs are above it. */
function Drawer({ onClose }: { onClose: () => void }) {
  // The focus zone is moved by hand because the drawer stays mounted during its exit animation,
  // when the user can already type in the chat.
  const { focusZone } = useFocusContext();
  const ref = useRef<HTMLDivElement>(null);
  // While the closed drawer fades out, the chat already gets the focus.
  const isOpen = useIsPresent();
  useEffect(() => {
    if (!isOpen) focusZone('chat', { intent: 'keyboard' });
  }, [isOpen, focusZone]);

  // `open` turns false as soon as the exit starts, which ends the dialog's modal behavior.
  // `forceMount` on the content keeps it in the page until the animation is done.
  return (
    <Dialog open={isOpen} onOpenChange={onClose}>
      <div className="fixed inset-0 z-panel">
        <motion.div
          initial={{ opacity: 0 }}
          animate={{ opacity: 1 }}
          exit={{ opacity: 0 }}
          transition={{ duration: 0.2 }}
          className="absolute inset-0 bg-black/25"
        />
        <Primitive.Content
          forceMount
          asChild
          aria-describedby={undefined}
          onOpenAutoFocus={(event) => {
            // Stops Radix from focusing the first control inside, and the drawer element itself
            // gets the focus instead.
            event.preventDefault();
            // At this moment the drawer can still be outside the window, at its starting offset.
            // Without `preventScroll`, the browser could scroll it into view and disturb the
            // slide.
            ref.current?.focus({ preventScroll: true });
          }}
          onEscapeKeyDown={(event) => isComposing(event) && event.preventDefault()}
        >
          <motion.div
            ref={ref}
            data-region="drawer"
            initial={{ x: DRAWER_WIDTH }}
            animate={{ x: 0 }}
            exit={{ x: DRAWER_WIDTH }}
            transition={springTransition}
            className="absolute inset-y-0 right-0 p-1.5 outline-hidden"
            style={{ width: DRAWER_WIDTH }}
          >
            <DialogTitle className="sr-only">{t((texts) => texts.sessionInfo.chatInfo)}</DialogTitle>
            <div className="h-full overflow-clip rounded-[12px] bg-popover-solid shadow-strong">
              <SessionInfo onClose={onClose} />
            </div>
          </motion.div>
        </Primitive.Content>
      </div>
    </Dialog>
  );
}

/**
 * Reads the session id itself instead of getting it as a prop, so another session updates the
 * content in place. The id is also the reset key of the error boundary.
 */
function SessionInfo({ onClose }: { onClose: () => void }) {
  const sessionId = useAtomValue(sessionIdAtom);
  return (
    <aside aria-label={t((texts) => texts.sessionInfo.chatInfo)} className="h-full">
      <ErrorBoundary name="RightSidebar" onFailure={reportCrash} resetKey={sessionId}>
        <SessionMetadataPanel
          sessionId={sessionId}
          closeButton={
            <ReturnsToComposer>
              <HeaderIconButton
                icon={<PanelLeftRounded className="size-[18px]" />}
                tooltip="サイドバーを閉じる"
                onClick={onClose}
              />
            </ReturnsToComposer>
          }
        />
      </ErrorBoundary>
    </aside>
  );
}
