/*
 * Demonstrates the option badges above a message field and the switch between that field and a
 * permission request. The store entry for SESSION_ID links the parts: OptionBadges writes its
 * properties there, the badges show the stored session, and BadgedComposer reads the options and
 * writes changes back. A mode picked in the composer therefore reaches the badges without any
 * callback between the two.
 */
import { OverlayHost } from '@zorva-agent/ui/chat/overlay-host.tsx';
import type { OverlayState } from '@zorva-agent/ui/chat/overlay-state.ts';
import { useAtomValue } from 'jotai';
import { Sparkles } from 'lucide-react';
import { useEffect, useLayoutEffect, useState } from 'react';
import { changeSessionOptions, sessionOptionsAtomFamily } from '@/atoms/session-options.ts';
import { updateSessionById } from '@/atoms/sessions.ts';
import { ActiveOptionBadges } from '@/components/chat/active-option-badges.tsx';
import { InputContainer, type InputContainerProps } from '@/components/input/input-container.tsx';
import { Button } from '@/components/ui/button.tsx';
import type { Message, PermissionMode } from '../../../shared/types.ts';
import { log } from '../log.ts';
import { sampleComposerProps, samplePermissionRequest, veryLongPermissionRequest } from '../samples/composer.ts';
import { SESSION_ID } from '../samples/workspace.ts';
import { ChatFrame } from './chat-frame.tsx';
import { useSampleSession } from './use-sample-session.ts';

/**
 * A shared constant, because the effect that stores the messages depends on the array's identity.
 * A literal [] as the default would be new on each render and would make that effect write to the
 * store every time.
 */
const NO_TASKS: Message[] = [];

interface OptionBadgesProps {
  tasks?: Message[];
  permissionMode?: PermissionMode;
  ultrathinkEnabled?: boolean;
}

/**
 * Shows the badges of a session's options. Writes the given properties to the store first, because the badges read them
 * from there.
 */
export function OptionBadges({
  tasks = NO_TASKS,
  permissionMode = 'ask',
  ultrathinkEnabled = false,
}: OptionBadgesProps) {
  const session = useSampleSession(SESSION_ID);
  // The overlay that a badge asked to show; null means none is open.
  const [overlay, setOverlay] = useState<OverlayState | null>(null);
  // Kept apart from the effect below: new tasks then replace the messages without resetting a mode
  // or an Ultrathink setting chosen in the composer.
  useLayoutEffect(() => updateSessionById(SESSION_ID, { messages: tasks }), [tasks]);
  // Layout effects run before the browser paints, so the first visible frame can already have the
  // given options instead of older ones. Later changes in the composer last until one of the two
  // properties changes.
  useLayoutEffect(() => {
    updateSessionById(SESSION_ID, { permissionMode });
    changeSessionOptions(SESSION_ID, { ultrathinkEnabled });
  }, [permissionMode, ultrathinkEnabled]);
  return (
    <>
      {session && <ActiveOptionBadges session={session} onShowOverlay={setOverlay} />}
      <OverlayHost overlay={overlay} onClose={() => setOverlay(null)} />
    </>
  );
}

const BUBBLES = [
  'Can you explore the codebase structure and analyze the API endpoints?',
  "I'll explore the codebase and analyze the API endpoints. Let me start by running a background task to search for API route definitions...",
];

/**
 * Passes tasks to the badges alone; the composer beside them gets its options from the store.
 */
export function ActiveTasksBarContext({ tasks }: { tasks: Message[] }) {
  return (
    <ChatFrame bubbles={BUBBLES}>
      <OptionBadges tasks={tasks} />
      <BadgedComposer />
    </ChatFrame>
  );
}

interface PermissionInputToggleProps {
  autoToggle: boolean;
  /**
   * Milliseconds between two switches, passed straight to setInterval.
   */
  autoToggleInterval: number;
  useLongCommand: boolean;
}

/**
 * Shows either the message field or a permission request. The buttons, the timer and an answer all
 * set the same isAsking flag, so the latest one wins.
 */
export function PermissionInputToggle({ autoToggle, autoToggleInterval, useLongCommand }: PermissionInputToggleProps) {
  const [isAsking, setIsAsking] = useState(false);
  const request = useLongCommand ? veryLongPermissionRequest : samplePermissionRequest;
  // The updater form flips whatever value is current, so isAsking needn't be a dependency and a
  // button press doesn't restart the timer. With an interval of 3000, starting on the input, the
  // request appears after 3 seconds and the input returns after 6. The cleanup stops the old timer
  // before a new interval takes effect.
  useEffect(() => {
    if (!autoToggle) return undefined;
    const timer = setInterval(() => setIsAsking((was) => !was), autoToggleInterval);
    return () => clearInterval(timer);
  }, [autoToggle, autoToggleInterval]);

  return (
    <ChatFrame>
      <div className="mb-4 flex items-center gap-2">
        <Button size="sm" variant={isAsking ? 'default' : 'outline'} onClick={() => setIsAsking(true)}>
          <Sparkles className="size-3.5" />
          Show Permission
        </Button>
        <Button size="sm" variant={isAsking ? 'outline' : 'default'} onClick={() => setIsAsking(false)}>
          Show Input
        </Button>
        <p className="ml-auto text-xs text-muted-foreground">
          Current: <span className="font-medium">{isAsking ? 'Permission Banner' : 'Input View'}</span>
        </p>
      </div>
      <OptionBadges />
      <BadgedComposer
        structuredInput={isAsking ? { type: 'permission', data: request } : undefined}
        onStructuredResponse={(response) => {
          // An answer closes the request, but a running timer still flips the flag at its next
          // tick and can bring it back.
          log('Structured response:', response);
          setIsAsking(false);
        }}
      />
    </ChatFrame>
  );
}

/** A message field that shares the permission mode and the Ultrathink setting with the badges. */
function BadgedComposer(props: Partial<InputContainerProps>) {
  // Later spreads win: stored options replace the sample defaults, and the caller's properties
  // come last, so structuredInput from the toggle has the final say.
  return (
    <InputContainer
      {...sampleComposerProps}
      {...useAtomValue(sessionOptionsAtomFamily(SESSION_ID))}
      onPermissionModeChange={(permissionMode) => changeSessionOptions(SESSION_ID, { permissionMode })}
      onUltrathinkChange={(ultrathinkEnabled) => changeSessionOptions(SESSION_ID, { ultrathinkEnabled })}
      {...props}
    />
  );
}
