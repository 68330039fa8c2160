/*
 * Lays out the row of controls under the composer's text: attachments, sources and working
 * directory on the left, and model, context usage and the send or stop button on the right. Most
 * settings arrive in the one `composer` object, which is spread into the badges and the picker, so
 * each takes what it needs. Compact mode leaves only the usage badge and the send or stop button.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { ArrowUp, Paperclip, Square } from 'lucide-react';
import { Button } from '@/components/ui/button.tsx';
import { useEscapeInterrupt } from '@/context/escape-interrupt.tsx';
import type { FreeFormInputProps } from '../composer-props.ts';
import { EscapeInterruptOverlay } from '../escape-interrupt-overlay.tsx';
import { FreeFormInputContextBadge } from './context-badge.tsx';
import { ContextUsageBadge } from './context-usage-badge.tsx';
import { ModelPicker } from './model-picker.tsx';
import { SourcesBadge } from './sources-badge.tsx';
import { WorkingDirectoryBadge } from './working-directory-badge.tsx';

interface ComposerToolbarProps {
  composer: FreeFormInputProps;
  attachmentCount: number;
  /**
   * Enables the send button, and has no effect while the agent is working, because the stop button
   * is shown then.
   */
  canSend: boolean;
  onAttach(): void;
  onSourceToggle(slug: string): void;
}

export function ComposerToolbar({
  composer,
  attachmentCount,
  canSend,
  onAttach,
  onSourceToggle,
}: ComposerToolbarProps) {
  const { compactMode, isProcessing = false, isEmptySession, disabled, onWorkingDirectoryChange } = composer;
  const { showEscapeOverlay } = useEscapeInterrupt();
  // The container names `bar` and `badges` are used by the container queries of the badges, so
  // they must be renamed together. The attachment label is looked up by count: 0 gives "Attach
  // Files", 1 gives "1 file", and 3 lies past the end of the array and gives "3 files". Send has
  // no click handler, since its type submits the surrounding form. Stop and send have different
  // keys, so React replaces the button. Without them it would reuse the element and turn a plain
  // button into a submit button in place.
  return (
    <div
      className={cn('@container/bar relative flex items-center gap-1 p-2', !compactMode && 'border-t border-border/50')}
    >
      <EscapeInterruptOverlay isVisible={isProcessing && showEscapeOverlay} />
      {!compactMode && (
        <div className="-m-1 flex min-w-fit items-center overflow-hidden p-1 @min-[400px]/bar:min-w-[128px] @min-[400px]/bar:flex-1 @min-[400px]/bar:gap-1 @min-[400px]/bar:[container:badges/inline-size]">
          <FreeFormInputContextBadge
            icon={<Paperclip />}
            label={['Attach Files', '1 file'][attachmentCount] ?? `${attachmentCount} files`}
            tooltip="Attach files"
            hasSelection={attachmentCount > 0}
            isExpanded={isEmptySession}
            disabled={disabled}
            onClick={onAttach}
          />
          {composer.onSourcesChange && <SourcesBadge {...composer} onToggle={onSourceToggle} />}
          {onWorkingDirectoryChange && (
            <WorkingDirectoryBadge {...composer} onWorkingDirectoryChange={onWorkingDirectoryChange} />
          )}
        </div>
      )}
      <div className="ml-auto flex min-w-0 items-center gap-1">
        {!compactMode && <ModelPicker {...composer} />}
        <ContextUsageBadge {...composer} />
        {isProcessing ? (
          <Button
            key="stop"
            type="button"
            size="icon"
            variant="secondary"
            aria-label="停止"
            className="ml-1 size-7 shrink-0 rounded-full"
            onClick={() => composer.onStop?.(false)}
          >
            <Square className="size-3 fill-current" />
          </Button>
        ) : (
          <Button
            key="send"
            type="submit"
            size="icon"
            aria-label="送信"
            className="ml-1 size-7 shrink-0 rounded-full"
            disabled={!canSend}
          >
            <ArrowUp className="size-4" />
          </Button>
        )}
      </div>
    </div>
  );
}
