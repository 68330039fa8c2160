import type { Overlay } from '@zorva-agent/ui/chat/overlay.ts';
import { Spinner } from '@zorva-agent/ui/ui/spinner.tsx';
import { useSetAtom } from 'jotai';
import { ArrowUpRight, Square } from 'lucide-react';
import { type BackgroundTask, backgroundTasksAtomFamily } from '@/atoms/background-tasks.ts';
import {
  DropdownMenu,
  DropdownMenuTrigger,
  StyledDropdownMenuContent,
  StyledDropdownMenuItem,
  StyledDropdownMenuSeparator,
} from '@/components/ui/styled-dropdown.tsx';
import { t } from '@/i18n/index.ts';
import { reportFailure } from '@/lib/failure.ts';
import { formatTaskElapsed, useElapsedSeconds } from './elapsed.ts';
import { OptionBadge } from './option-badge.tsx';

const ID_LENGTH = 8;

interface TaskActionMenuProps {
  task: BackgroundTask;
  sessionId: string;
  onShowOverlay(overlay: Overlay): void;
}

/** The badge of work that goes on in the background: its output, and for a shell the way to end it. */
export function TaskActionMenu({ task, sessionId, onShowOverlay }: TaskActionMenuProps) {
  const texts = t((all) => all.taskMenu);
  const setTasks = useSetAtom(backgroundTasksAtomFamily(sessionId));
  const isShell = task.type === 'shell';
  // A shell reports no progress.
  const ownCount = useElapsedSeconds(task.startTime);

  async function viewOutput(): Promise<void> {
    try {
      const output = (await window.appBridge.getTaskOutput(task.id)) || texts.outputUnavailable;
      const command = task.intent || `${task.type} task`;
      onShowOverlay({ type: 'terminal', toolType: 'bash', command, output, description: task.intent });
    } catch (error) {
      reportFailure(texts.outputFailed, error);
    }
  }

  async function stop(): Promise<void> {
    // It may have ended by itself.
    await window.appBridge
      .killShell(sessionId, task.id)
      .catch((error) => console.warn('Failed to stop a shell:', error));
    setTasks((tasks) => tasks.filter(({ id }) => id !== task.id));
  }

  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <OptionBadge
          title={texts.clickForActions}
          className="bg-background shadow-minimal hover:bg-foreground-3 data-[state=open]:bg-foreground-3"
        >
          <Spinner className="text-[10px]" />
          <span className="text-muted-foreground">{isShell ? texts.shell : texts.task}</span>
          <span className="font-mono">
            {task.id.length > ID_LENGTH ? `${task.id.slice(0, ID_LENGTH)}...` : task.id}
          </span>
          <span className="text-muted-foreground tabular-nums">
            {formatTaskElapsed(isShell ? ownCount : task.elapsedSeconds)}
          </span>
        </OptionBadge>
      </DropdownMenuTrigger>
      <StyledDropdownMenuContent align="start" sideOffset={4}>
        <StyledDropdownMenuItem onSelect={() => void viewOutput()}>
          <ArrowUpRight />
          {texts.viewOutput}
        </StyledDropdownMenuItem>
        {isShell && (
          <>
            <StyledDropdownMenuSeparator />
            <StyledDropdownMenuItem onSelect={() => void stop()}>
              <Square />
              {texts.stopTask}
            </StyledDropdownMenuItem>
          </>
        )}
      </StyledDropdownMenuContent>
    </DropdownMenu>
  );
}
