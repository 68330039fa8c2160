/*
 * Draws one user message as a right-aligned column: attachments, a row of marks, the text bubble
 * and a queued label, each left out when it has nothing to show except the bubble.
 * `hideEditRequests` runs first and divides the message into the text, the badges that stay inside
 * it and the edit requests, which move up into the row of marks. The inline badges then decide how
 * the text is drawn: with at least one, it is plain text with chips between the parts; with none,
 * it is Markdown.
 */
import type { ContentBadge, StoredAttachment } from '@zorva-agent/core';
import { cn } from '../lib/cn.ts';
import { Markdown } from '../markdown/markdown.tsx';
import { Chip } from '../ui/chip.tsx';
import { Hint, TooltipProvider } from '../ui/tooltip.tsx';
import { AttachmentTile } from './attachment-tile.tsx';
import { badgeDisplayPath, hideEditRequests, splitAtBadges } from './message-badges.ts';

interface UserMessageBubbleProps {
  content: string;
  attachments?: StoredAttachment[];
  badges?: ContentBadge[];
  /** The main process has not accepted the message yet. */
  isPending?: boolean;
  isQueued?: boolean;
  ultrathink?: boolean;
  /**
   * Reaches only the Markdown branch, so a message with inline badges never calls it.
   */
  onUrlClick?: (url: string) => void;
  /**
   * Receives the stored path of an attachment or the path of a file or folder badge, and is also
   * passed on to the Markdown text. Without it, such badges are plain chips instead of buttons.
   */
  onFileClick?: (path: string) => void;
  /**
   * Changes only the padding of the bubble.
   */
  compactMode?: boolean;
  className?: string;
}

/**
 * Shared by the attachments and the marks. The width limit equals that of the bubble, and
 * `select-none` keeps both rows out of a text selection, while the bubble allows one.
 */
const ROW = 'flex max-w-[80%] flex-wrap justify-end gap-2 select-none';
const MARK =
  'flex h-[28px] items-center rounded-[8px] bg-background px-2.5 text-[12px] font-medium text-muted-foreground shadow-minimal';

export function UserMessageBubble({
  content,
  attachments = [],
  badges = [],
  isPending,
  isQueued,
  ultrathink,
  onUrlClick,
  onFileClick,
  compactMode,
  className,
}: UserMessageBubbleProps) {
  // `text` and `inline` belong together: `splitAtBadges` must get this text, not `content`, from
  // which the edit requests have not been taken out.
  const { text, inline, editRequests } = hideEditRequests(content, badges);
  return (
    <div className={cn('flex w-full flex-col items-end gap-2', className)}>
      {attachments.length > 0 && (
        <div className={ROW}>
          {attachments.map(({ id, type, name, mimeType, storedPath, thumbnailBase64 }) => (
            <button
              key={id}
              type="button"
              title={`Click to open ${name}`}
              className="focus-ring cursor-pointer rounded-[8px] transition-opacity hover:opacity-80"
              onClick={() => storedPath && onFileClick?.(storedPath)}
            >
              <AttachmentTile
                type={type}
                name={name}
                mimeType={mimeType}
                preview={thumbnailBase64 && `data:image/png;base64,${thumbnailBase64}`}
              />
            </button>
          ))}
        </div>
      )}
      {(ultrathink || editRequests.length > 0) && (
        <div className={ROW}>
          {ultrathink && <UltrathinkBadge />}
          {editRequests.map(({ start, collapsedLabel, label }) => (
            <span key={start} className={MARK}>
              {collapsedLabel || label}
            </span>
          ))}
        </div>
      )}
      <div
        className={cn(
          'relative max-w-[80%] min-w-0 overflow-hidden rounded-[16px] bg-foreground/5 text-sm break-words select-text',
          compactMode ? 'px-3.5 py-2' : 'px-4 py-2.5',
          isPending && 'animate-shimmer',
        )}
      >
        {inline.length > 0 ? (
          <p className="leading-[26px] whitespace-pre-wrap">
            {splitAtBadges(text, inline).map((part, index) =>
              typeof part === 'string' ? part : <Badge key={index} badge={part} onFileClick={onFileClick} />,
            )}
          </p>
        ) : (
          <Markdown
            allowsHtml={false}
            className="[&_a]:underline [&_li:not(:has(p,ul,ol))]:whitespace-pre-wrap [&_p]:whitespace-pre-wrap"
            onUrlClick={onUrlClick}
            onFileClick={onFileClick}
          >
            {text}
          </Markdown>
        )}
      </div>
      {isQueued && (
        <span className="rounded-full bg-foreground/5 px-2 py-0.5 text-[11px] text-muted-foreground select-none">
          queued
        </span>
      )}
    </div>
  );
}

/**
 * The letters are transparent and the gradient is clipped to their shape, so the gradient itself
 * becomes the text colour.
 */
export function UltrathinkBadge() {
  return (
    <span className={cn(MARK, 'shadow-tinted [--shadow-color:var(--accent-rgb)]')}>
      <span className="bg-linear-to-r from-accent to-destructive bg-clip-text text-transparent">Ultrathink</span>
    </span>
  );
}

/**
 * File and folder badges get a hint with their path, and become a button only if there is both a
 * path and a handler. The other types return early with a bare chip.
 */
function Badge({ badge, onFileClick }: { badge: ContentBadge; onFileClick?: (path: string) => void }) {
  const { type, label, collapsedLabel, iconDataUrl, filePath } = badge;
  // `||` rather than `??`, so that an empty collapsed label also gives way to the full one.
  if (type === 'context') return <Chip kind={type} label={collapsedLabel || label} title="Context badge" />;
  if (type !== 'file' && type !== 'folder') return <Chip kind={type} label={label} icon={iconDataUrl} />;
  return (
    <TooltipProvider>
      <Hint label={badgeDisplayPath(badge)} side="top">
        {filePath && onFileClick ? (
          <button
            type="button"
            className="focus-ring group/chip max-w-full cursor-pointer rounded-[5px]"
            onClick={() => onFileClick(filePath)}
          >
            <Chip kind={type} label={label} className="transition-colors group-hover/chip:bg-foreground-3" />
          </button>
        ) : (
          <Chip kind={type} label={label} />
        )}
      </Hint>
    </TooltipProvider>
  );
}
