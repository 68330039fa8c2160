import { useAtomValue } from 'jotai';
import { CircleAlert } from 'lucide-react';
import { memo, useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { hasFocusAtom } from '@/atoms/navigation.ts';
import { isSearchActiveAtom } from '@/atoms/search.ts';
import { setActiveViewingSession } from '@/atoms/session-commands.ts';
import { loadedSessionsAtom, sessionMetaAtomFamily } from '@/atoms/sessions.ts';
import { store } from '@/atoms/store.ts';
import { ChatDisplay } from '@/components/chat/chat-display.tsx';
import { ChatHeader } from '@/components/chat/chat-header.tsx';
import { AddLabelPopover } from '@/components/chat/edit-popover/add-label-popover.tsx';
import { SessionComposer } from '@/components/chat/session-composer.tsx';
import type { RichTextInputHandle } from '@/components/input/rich-text-input.tsx';
import { PanelHeader } from '@/components/ui/panel-header.tsx';
import { RightSidebarButton } from '@/components/ui/right-sidebar-button.tsx';
import { useFocusZone } from '@/hooks/keyboard/use-focus-zone.ts';
import { rendererPerf } from '@/lib/perf.ts';

export const ChatPage = memo(function ChatPage({ sessionId }: { sessionId: string }) {
  const session = useAtomValue(sessionMetaAtomFamily(sessionId));
  const exists = session !== null;
  const { zoneRef, fieldRef } = useChatZone(sessionId);
  const [labelRequest, setLabelRequest] = useState<string | null>(null);
  useViewingReport(exists ? sessionId : null);
  useSwitchTiming(sessionId, exists);

  return (
    <div ref={zoneRef} data-focus-zone="chat" className="flex h-full min-h-0 flex-col">
      {session ? (
        <>
          <ChatHeader key={sessionId} session={session} />
          <ChatDisplay sessionId={sessionId}>
            <AddLabelPopover request={labelRequest} onClose={() => setLabelRequest(null)} />
            <SessionComposer sessionId={sessionId} textareaRef={fieldRef} onLabelCreate={setLabelRequest} />
          </ChatDisplay>
        </>
      ) : (
        <>
          <PanelHeader title="Session" rightSidebarButton={<RightSidebarButton />} />
          <div className="m-auto flex flex-col items-center gap-3 text-muted-foreground select-none">
            <CircleAlert className="size-[40px] stroke-[1.25] opacity-60" />
            <p className="text-sm">このセッションはもう存在しないよ</p>
          </div>
        </>
      )}
    </div>
  );
});

/**
 * Moves the keyboard focus to the message field when the chat becomes the active focus zone, except during a search.
 */
function useChatZone(sessionId: string) {
  const fieldRef = useRef<RichTextInputHandle>(null);
  const focusFirst = useCallback(() => fieldRef.current?.focus(), []);
  const { zoneRef, isFocused } = useFocusZone({ zoneId: 'chat', focusFirst });
  const isSearchActive = useAtomValue(isSearchActiveAtom);
  useEffect(() => {
    if (isFocused && !isSearchActive) focusFirst();
  }, [sessionId, isFocused, isSearchActive, focusFirst]);
  return { zoneRef, fieldRef };
}

/**
 * Reports to the main process that the user is viewing this session. The page does not report when the window loses the
 * focus, because the main process notices that itself.
 */
function useViewingReport(sessionId: string | null): void {
  const hasFocus = useAtomValue(hasFocusAtom);
  useEffect(() => {
    if (sessionId && hasFocus) void setActiveViewingSession(sessionId);
  }, [sessionId, hasFocus]);
  // When the chat closes, reports that no session is viewed, so that a new answer counts as unread.
  useEffect(() => () => void (store.get(hasFocusAtom) && setActiveViewingSession('')), []);
}

function useSwitchTiming(sessionId: string, exists: boolean): void {
  const isLoaded = useAtomValue(loadedSessionsAtom).has(sessionId);
  useLayoutEffect(() => void rendererPerf.markSessionSwitch(sessionId, 'panel.mounted'), [sessionId]);
  useLayoutEffect(() => {
    if (exists) rendererPerf.markSessionSwitch(sessionId, 'session.loaded');
  }, [sessionId, exists]);
  useLayoutEffect(() => {
    if (!isLoaded) return undefined;
    rendererPerf.markSessionSwitch(sessionId, 'data.ready');
    const frame = requestAnimationFrame(() => rendererPerf.endSessionSwitch(sessionId));
    return () => cancelAnimationFrame(frame);
  }, [sessionId, isLoaded]);
}
