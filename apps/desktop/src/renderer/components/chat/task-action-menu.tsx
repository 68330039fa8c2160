import type { OverlayState } from '@zorva-agent/ui/chat/overlay-state.ts';
import { readToolCall } from '@zorva-agent/ui/tools/tool-call.ts';
import { Spinner } from '@zorva-agent/ui/ui/spinner.tsx';
import { ArrowUpRight, Square } from 'lucide-react';
import {
  DropdownMenu,
  DropdownMenuTrigger,
  StyledDropdownMenuContent,
  StyledDropdownMenuItem,
  StyledDropdownMenuSeparator,
} from '@/components/ui/styled-dropdown.tsx';
import { t } from '@/i18n/index.ts';
import { reportFailure } from '@/lib/failure.ts';
import type { Message } from '../../../shared/types.ts';
import { formatTaskElapsed, useElapsedSeconds } from './elapsed.ts';
import { OptionBadge } from './option-badge.tsx';

const ID_LENGTH = 8;

interface TaskActionMenuProps {
  call: Message;
  sessionId: string;
  onShowOverlay(overlay: OverlayState): void;
}

/** Ends a shell in the background. Its badge disappears when the shell has ended. */
async function killTask(sessionId: string, taskId: string): Promise<void> {
  await window.appBridge.killShell(sessionId, taskId).catch((error) => console.warn('Failed to stop a shell:', error));
}

/** The badge of a task in the background. Its menu shows the output, and can end a shell. */
export function TaskActionMenu({ call, sessionId, onShowOverlay }: TaskActionMenuProps) {
  const texts = t((all) => all.taskMenu);
  const { shellId, taskId, toolIntent, elapsedSeconds = 0 } = call;
  const id = shellId ?? taskId ?? '';
  // A shell does not report its progress, so the seconds are counted here.
  const ownCount = useElapsedSeconds(call.timestamp);

  async function viewOutput(): Promise<void> {
    try {
      const output = (await window.appBridge.getTaskOutput(id)) || texts.outputUnavailable;
      const tool = readToolCall(call);
      const purpose = toolIntent || ('description' in tool ? tool.description : undefined);
      const command = tool.kind === 'command' ? tool.command : purpose || texts.task;
      onShowOverlay({ type: 'terminal', toolType: 'bash', command, output, description: purpose });
    } catch (error) {
      reportFailure(texts.outputFailed, error);
    }
  }

  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <OptionBadge
          title={texts.clickForActions}
          className="bg-background shadow-minimal hover:bg-foreground-3 data-[state=open]:bg-foreground-3"
        >
          <Spinner className="text-[10px]" />
          <span className="text-muted-foreground">{shellId ? texts.shell : texts.task}</span>
          <span className="font-mono">{id.length > ID_LENGTH ? `${id.slice(0, ID_LENGTH)}...` : id}</span>
          <span className="text-muted-foreground tabular-nums">
            {formatTaskElapsed(shellId ? ownCount : elapsedSeconds)}
          </span>
        </OptionBadge>
      </DropdownMenuTrigger>
      <StyledDropdownMenuContent align="start" sideOffset={4}>
        <StyledDropdownMenuItem onSelect={() => void viewOutput()}>
          <ArrowUpRight />
          {texts.viewOutput}
        </StyledDropdownMenuItem>
        {shellId && (
          <>
            <StyledDropdownMenuSeparator />
            <StyledDropdownMenuItem onSelect={() => void killTask(sessionId, id)}>
              <Square />
              {texts.stopTask}
            </StyledDropdownMenuItem>
          </>
        )}
      </StyledDropdownMenuContent>
    </DropdownMenu>
  );
}
