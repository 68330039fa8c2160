/*
 * Draws the row of badges for one session and turns a choice in a badge's menu into a change of
 * that session. Permission mode and Ultrathink come from the session's options, while status and
 * labels come from its metadata, so the two kinds are written back through different functions.
 * The menus for mode and status share a wrapper that holds their open state and hands them a
 * function for closing. The labels take the rest of the row and keep track of which one is open,
 * because a window event can open one from outside.
 */
import { PERMISSION_MODE_CONFIG } from '@zorva-agent/shared/permissions/modes';
import type { OverlayState } from '@zorva-agent/ui/chat/overlay-state.ts';
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { useAtomValue } from 'jotai';
import { X } from 'lucide-react';
import { type ReactElement, type ReactNode, useState } from 'react';
import { setSessionLabels, setSessionStatus } from '@/atoms/session-commands.ts';
import { changeSessionOptions, sessionOptionsAtomFamily } from '@/atoms/session-options.ts';
import { backgroundCallsAtomFamily, getSessionMeta, type SessionMeta } from '@/atoms/sessions.ts';
import { labelsAtom } from '@/atoms/workspace-data.ts';
import { describeLabels, LabelChip } from '@/components/entities/label-chip.tsx';
import { SessionStatusMenu } from '@/components/entities/session-status-menu.tsx';
import { getState, StatusGlyph, useSessionStatuses } from '@/components/entities/session-statuses.tsx';
import { SlashCommandMenu } from '@/components/input/slash-command-menu.tsx';
import { DEFAULT_SLASH_COMMAND_GROUPS, PermissionModeIcon } from '@/components/input/slash-commands.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '@/components/ui/popover.tsx';
import { useDynamicStack } from '@/hooks/use-dynamic-stack.ts';
import { useWindowEvent } from '@/lib/window-events.ts';
import { OptionBadge } from './option-badge.tsx';
import { TaskActionMenu } from './task-action-menu.tsx';

interface ActiveOptionBadgesProps {
  session: SessionMeta;
  /**
   * Only the badges of background tasks use this. The other badges open menus of their own.
   */
  onShowOverlay(overlay: OverlayState): void;
}

/**
 * The badges above the composer. They show the options for the next message, and the session's status, background tasks
 * and labels.
 */
export function ActiveOptionBadges({ session, onShowOverlay }: ActiveOptionBadgesProps) {
  const { permissionMode: mode, ultrathinkEnabled } = useAtomValue(sessionOptionsAtomFamily(session.id));
  const { displayName, colorClass } = PERMISSION_MODE_CONFIG[mode];
  const backgroundCalls = useAtomValue(backgroundCallsAtomFamily(session.id));
  const status = getState(session.sessionStatus || 'todo', useSessionStatuses());

  return (
    <div className="mb-2 flex flex-wrap gap-[8px]">
      <BadgeMenu
        name="権限モード"
        align="start"
        menu={(close) => (
          <SlashCommandMenu
            showFilter
            commandGroups={DEFAULT_SLASH_COMMAND_GROUPS}
            activeCommands={ultrathinkEnabled ? [mode, 'ultrathink'] : [mode]}
            onSelect={(id) => {
              // The popover's open state lives in BadgeMenu, so the choice has to close it
              // explicitly.
              close();
              // 'ultrathink' is a switch that is independent of the mode, and every other id is
              // taken as the new mode. With Ultrathink on, choosing it again passes
              // `ultrathinkEnabled: false` and does not mention the mode. Choosing a mode likewise
              // does not mention Ultrathink.
              changeSessionOptions(
                session.id,
                id === 'ultrathink' ? { ultrathinkEnabled: !ultrathinkEnabled } : { permissionMode: id },
              );
            }}
          />
        )}
      >
        <OptionBadge
          data-tutorial="permission-mode-dropdown"
          className={cn(
            'from-current/5 to-current/5 shadow-tinted hover:bg-linear-to-b',
            colorClass.text,
            colorClass.bg,
            colorClass.border,
          )}
        >
          <PermissionModeIcon mode={mode} className="size-3.5" />
          {displayName}
        </OptionBadge>
      </BadgeMenu>

      {status && (
        <BadgeMenu
          name="ステータス"
          align="end"
          menu={(close) => (
            <SessionStatusMenu
              activeState={status.id}
              onSelect={(id) => {
                close();
                // The menu has already closed and does not wait for this promise.
                void setSessionStatus(session.id, id);
              }}
            />
          )}
        >
          <OptionBadge
            aria-label={`ステータス: ${status.label}`}
            className="shadow-minimal [--share:3%] hover:[--share:8%]"
            style={{
              background: `color-mix(in srgb, ${status.resolvedColor} var(--share), var(--background))`,
              color: `color-mix(in oklab, ${status.resolvedColor} 20%, var(--foreground))`,
            }}
          >
            <StatusGlyph statusId={status.id} />
            <span className="max-w-[120px] truncate">{status.label}</span>
          </OptionBadge>
        </BadgeMenu>
      )}

      {ultrathinkEnabled && (
        <OptionBadge
          aria-label="Ultrathink をオフにする"
          className="bg-linear-to-r from-blue-500/10 via-purple-500/10 to-pink-500/10 shadow-tinted [--shadow-color:147,51,234]"
          endIcon={<X className="size-3 text-purple-500" />}
          onClick={() => changeSessionOptions(session.id, { ultrathinkEnabled: false })}
        >
          <span className="bg-linear-to-r from-blue-500 via-purple-500 to-pink-500 bg-clip-text text-transparent">
            Ultrathink
          </span>
        </OptionBadge>
      )}

      {backgroundCalls.map((call) => (
        <TaskActionMenu key={call.id} call={call} sessionId={session.id} onShowOverlay={onShowOverlay} />
      ))}

      <LabelStack sessionId={session.id} entries={session.labels ?? []} />
    </div>
  );
}

/** A badge that opens a menu. */
function BadgeMenu(props: {
  /**
   * Names the opened popover for screen readers. The badge that opens it has to bring its own text
   * or label.
   */
  name: string;
  align: 'start' | 'end';
  /**
   * Called while rendering, with a function that closes the popover. The menu must call it after a
   * choice.
   */
  menu(close: () => void): ReactNode;
  /**
   * Has to be a single element, because `asChild` makes this element itself the trigger instead of
   * putting a button around it.
   */
  children: ReactElement;
}) {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <Popover open={isOpen} onOpenChange={setIsOpen}>
      <PopoverTrigger asChild>{props.children}</PopoverTrigger>
      <PopoverContent aria-label={props.name} side="top" align={props.align} sideOffset={4} className="w-auto p-0">
        {props.menu(() => setIsOpen(false))}
      </PopoverContent>
    </Popover>
  );
}

/** The narrowest visible part of a label that another one covers, in pixels. */
const STRIP = 20;
/** The width that the last label keeps at least, in pixels, so that its name can be read. */
const LAST_WIDTH = 96;

/**
 * Shows the labels in one line. They overlap if there is not enough space. Labels that the workspace no longer has are
 * not shown.
 */
function LabelStack({ sessionId, entries }: { sessionId: string; entries: string[] }) {
  const labels = useAtomValue(labelsAtom);
  // Takes the same STRIP as the width calculation below, so that the overlap and the reserved
  // space agree.
  const stackRef = useDynamicStack({ gap: 8, minVisible: STRIP, reservedStart: 24 });
  // The position of the open label, so at most one is open. A label that closes clears this only
  // if it is still the open one. If label 2 opens before label 1 reports that it closed, the value
  // stays 2.
  const [openIndex, setOpenIndex] = useState<number | null>(null);
  useWindowEvent('zorva:edit-label', (added) => {
    // Looks the label up in the session's metadata at the time of the event, not in the entries of
    // the last render. If the label is not there, `indexOf` gives -1, which matches no position,
    // so nothing opens. Events for other sessions are ignored.
    if (added.sessionId === sessionId) setOpenIndex(getSessionMeta(sessionId)?.labels?.indexOf(added.labelId) ?? null);
  });
  // Entries without a known label stay in this list and are skipped only while rendering, so
  // positions still count them. The widths count only known labels: with three, the strips take 20
  // * 2 = 40 pixels, the stack asks for at least 96 + 40 = 136 pixels, and in a stack of 300
  // pixels a label may be up to 260 pixels wide.
  const described = describeLabels(entries, labels, (next) => void setSessionLabels(sessionId, next));
  // The width that the last label leaves for a strip of each other label. Without it, a long last label hides the others.
  const strips = STRIP * (described.filter(({ label }) => label).length - 1);

  return (
    <div
      ref={stackRef}
      className="chat-label-stack flex flex-1 justify-end overflow-x-clip empty:hidden"
      style={{ minWidth: `min(100%, ${LAST_WIDTH + strips}px)` }}
    >
      {described.map(
        ({ key, label, chip }, index) =>
          label && (
            <LabelChip
              key={key}
              label={label}
              style={{ maxWidth: `max(${LAST_WIDTH}px, 100% - ${strips}px)` }}
              open={index === openIndex}
              onOpenChange={(isOpen) => setOpenIndex((open) => (isOpen ? index : open === index ? null : open))}
              {...chip}
            />
          ),
      )}
    </div>
  );
}
