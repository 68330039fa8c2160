/*
 * Puts a session's turns above the composer and hosts the overlay that both the turns and the
 * badges can open. Two session ids are in play: the requested one, which the badges follow at
 * once, and the shown one, which decides what the list displays and may differ for a while. While
 * they differ, the old list is inert and has a class for leaving. A shown session whose messages
 * are not loaded gets a loading view instead of the list, until the set of loaded sessions
 * contains it.
 */
import { explainFailure } from '@zorva-agent/core/utils';
import { CHAT_LAYOUT } from '@zorva-agent/ui/chat/layout.ts';
import { OverlayHost } from '@zorva-agent/ui/chat/overlay-host.tsx';
import type { OverlayState } from '@zorva-agent/ui/chat/overlay-state.ts';
import { PlatformProvider } from '@zorva-agent/ui/context/platform.tsx';
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { Spinner } from '@zorva-agent/ui/ui/spinner.tsx';
import { useAtomValue } from 'jotai';
import { motion } from 'motion/react';
import { type ReactNode, useEffect, useMemo, useState } from 'react';
import { ensureSessionMessagesLoaded, loadedSessionsAtom, sessionMetaAtomFamily } from '@/atoms/sessions.ts';
import { Button } from '@/components/ui/button.tsx';
import { ReturnsToComposer } from '@/components/ui/returns-to-composer.tsx';
import { platformActionsIn } from '@/hooks/useLinkInterceptor.ts';
import { ActiveOptionBadges } from './active-option-badges.tsx';
import { useDiffViewerSettings } from './diff-viewer-settings.ts';
import { TurnList } from './turn-list.tsx';
import { useShownSession } from './use-shown-session.ts';

interface ChatDisplayProps {
  /** If no session has this id, the chat is empty. */
  sessionId: string;
  /** Set in a popover. Hides the badges and the search. */
  compactMode?: boolean;
  /** The composer. */
  children: ReactNode;
}

/** A session's conversation with the composer below it. While text is arriving, only the list is redrawn. */
export function ChatDisplay({ sessionId, compactMode = false, children }: ChatDisplayProps) {
  const session = useAtomValue(sessionMetaAtomFamily(sessionId));
  const shownId = useShownSession(sessionId);
  const shown = useAtomValue(sessionMetaAtomFamily(shownId));
  const isLeaving = shownId !== sessionId;
  // Matters only if the shown session has metadata. An id without a session goes straight to the
  // list and does not start loading.
  const isLoaded = useAtomValue(loadedSessionsAtom).has(shownId);
  // Follows the shown session, not the requested one, so that links in the visible messages are
  // handled with their own session's folder.
  const folder = shown?.workingDirectory ?? shown?.sessionFolderPath;
  // Keeps the same object while the folder stays the same, so that the provider does not get a new
  // value with each render.
  const actions = useMemo(() => platformActionsIn(folder), [folder]);
  const [overlay, setOverlay] = useState<OverlayState | null>(null);
  const diffSettings = useDiffViewerSettings();

  return (
    <PlatformProvider actions={actions}>
      <div className="flex h-full min-h-0 min-w-0 flex-1 flex-col">
        <div key={shownId} inert={isLeaving} className={cn('flex min-h-0 flex-1 flex-col', isLeaving && 'chat-leave')}>
          {shown && !isLoaded ? (
            <Loading sessionId={shownId} />
          ) : (
            <TurnList sessionId={shownId} compactMode={compactMode} onShowOverlay={setOverlay} />
          )}
        </div>
        <div className={cn('relative w-full shrink-0', CHAT_LAYOUT.maxWidth, compactMode ? 'px-2 pb-2' : 'px-5 pb-5')}>
          {session && !compactMode && (
            <ReturnsToComposer>
              <ActiveOptionBadges key={sessionId} session={session} onShowOverlay={setOverlay} />
            </ReturnsToComposer>
          )}
          {children}
        </div>
      </div>
      <OverlayHost
        overlay={overlay}
        onClose={() => setOverlay(null)}
        onOpenFile={actions.onOpenFile}
        onOpenUrl={actions.onOpenUrl}
        diffViewerSettings={diffSettings.value}
        onDiffViewerSettingsChange={diffSettings.set}
      />
    </PlatformProvider>
  );
}

/** Loads the messages. The spinner appears with a delay, because most messages load quickly. */
function Loading({ sessionId }: { sessionId: string }) {
  // Null means that loading is under way. The retry button sets it back to null, and this change
  // runs the effect again.
  const [failure, setFailure] = useState<string | null>(null);
  useEffect(() => {
    // Does nothing while a failure is shown, so a failed load is not repeated until the user asks
    // for it. A success sets no state here, because the parent then replaces this view.
    if (failure === null) ensureSessionMessagesLoaded(sessionId).catch((error) => setFailure(explainFailure(error)));
  }, [sessionId, failure]);

  return (
    <div className="flex min-h-0 flex-1 flex-col items-center justify-center gap-1 px-6 text-center text-muted-foreground">
      {failure === null ? (
        <motion.span initial={{ opacity: 0 }} animate={{ opacity: 1 }} transition={{ delay: 0.2 }}>
          <Spinner />
        </motion.span>
      ) : (
        <>
          <p role="alert" className="text-sm text-foreground">
            メッセージを読み込めませんでした
          </p>
          <p className="text-xs wrap-anywhere">{failure}</p>
          <Button size="sm" variant="outline" className="mt-2" onClick={() => setFailure(null)}>
            再試行
          </Button>
        </>
      )}
    </div>
  );
}
