import { Check, ChevronDown, FileText } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { cn } from '../lib/cn.ts';
import { withoutUnfinishedMarkup } from '../markdown/arriving-text.ts';
import { Markdown } from '../markdown/markdown.tsx';
import { DocumentFormattedMarkdownOverlay } from './document-overlay.tsx';
import { CopyAction, FullscreenButton, SHOWN_ON_HOVER, TextButton } from '../ui/buttons.tsx';
import { PlanStrip } from '../ui/plan-strip.tsx';
import { Spinner } from '../ui/spinner.tsx';
import {
  DropdownMenu,
  DropdownMenuTrigger,
  StyledDropdownMenuContent,
  StyledDropdownMenuItem,
} from '../ui/styled-dropdown.tsx';
import { isResponseBuffering, STREAMING_BUFFER_CONFIG } from './hold-back.ts';
import { ScrollFollower } from './scroll-follower.ts';

export interface ResponseCardProps {
  text: string;
  isStreaming?: boolean;
  streamStartTime?: number;
  variant?: 'response' | 'plan';
  onOpenFile?: (path: string) => void;
  onOpenUrl?: (url: string) => void;
  onPopOut?: () => void;
  onAccept?: () => void;
  onAcceptWithCompact?: () => void;
  isLastResponse?: boolean;
  showAcceptPlan?: boolean;
  /** Hides the footer. */
  compactMode?: boolean;
  /** If false, a streaming card has no spinner. */
  showsProgress?: boolean;
  className?: string;
}

const FOOTER =
  'flex min-h-[38px] flex-wrap items-center gap-x-1 border-t bg-foreground/2 px-3 py-1 text-[12px] text-muted-foreground select-none';

export function ResponseCard(props: ResponseCardProps) {
  const {
    text,
    isStreaming = false,
    streamStartTime,
    variant = 'response',
    onOpenFile,
    onOpenUrl,
    compactMode,
    showsProgress = true,
    className,
  } = props;
  const [isFullscreen, setFullscreen] = useState(false);
  // A text that was shown once is not hidden again.
  const [isShown, setShown] = useState(false);
  const isHeldBack = !isShown && isResponseBuffering({ text, isStreaming, streamStartTime });
  if (!isShown && !isHeldBack) setShown(true);
  const isArriving = isStreaming && variant !== 'plan';
  const shownText = useThrottled(text, isArriving);
  // Also follows the last words, which are drawn when the text is complete.
  const [followsReader] = useState(isArriving);
  if (isHeldBack) return null;

  return (
    <article className={cn('group/card relative rounded-[10px] bg-background shadow-minimal', className)}>
      {!isArriving && (
        <FullscreenButton
          className={cn(
            SHOWN_ON_HOVER,
            'absolute z-local bg-background group-hover/card:opacity-100',
            // On an answer, the button sits on the card's edge, so that it covers neither the text nor the scroll bar.
            variant === 'plan' ? 'top-1 right-1' : '-top-3 right-8 size-[24px] shadow-minimal hover:bg-foreground-5',
          )}
          onClick={() => setFullscreen(true)}
        />
      )}
      <div className="overflow-hidden rounded-[inherit]">
        {variant === 'plan' && <PlanStrip />}
        <div
          ref={followsReader ? followReader : undefined}
          // Keeps room for the scroll bar, because otherwise all lines would break anew when it appears.
          className="response-body overflow-y-auto py-4 pr-2.5 pl-5 text-sm select-text [scrollbar-gutter:stable]"
        >
          <Markdown onUrlClick={onOpenUrl} onFileClick={onOpenFile}>
            {shownText}
          </Markdown>
        </div>
        {!compactMode &&
          (isArriving ? (
            <div className={cn(FOOTER, 'gap-x-2 px-5')}>
              {showsProgress && <Spinner className="text-[10px]" />}
              Streaming...
            </div>
          ) : (
            <Footer {...props} />
          ))}
      </div>
      {isFullscreen && (
        <DocumentFormattedMarkdownOverlay
          isOpen
          onClose={() => setFullscreen(false)}
          content={text}
          variant={variant}
          onOpenUrl={onOpenUrl}
          onOpenFile={onOpenFile}
        />
      )}
    </article>
  );
}

function Footer({
  text,
  variant,
  onPopOut,
  onAccept,
  onAcceptWithCompact,
  isLastResponse = true,
  showAcceptPlan = true,
}: ResponseCardProps) {
  return (
    <div data-search-exclude="true" className={FOOTER}>
      <CopyAction text={text} />
      {onPopOut && (
        <TextButton onClick={onPopOut}>
          <FileText />
          View as Markdown
        </TextButton>
      )}
      {variant === 'plan' && showAcceptPlan && onAccept && onAcceptWithCompact && (
        <div
          inert={!isLastResponse}
          className="ml-auto flex flex-wrap items-center justify-end gap-x-2.5 gap-y-1 transition duration-200 inert:translate-x-2 inert:opacity-0"
        >
          Type your feedback in chat or
          <AcceptPlanDropdown onAccept={onAccept} onAcceptWithCompact={onAcceptWithCompact} />
        </div>
      )}
    </div>
  );
}

export function AcceptPlanDropdown({
  onAccept,
  onAcceptWithCompact,
}: {
  onAccept: () => void;
  onAcceptWithCompact: () => void;
}) {
  const choices = [
    { title: 'Accept', note: 'Execute the plan immediately', choose: onAccept },
    { title: 'Accept & Compact', note: 'Works best for complex, longer plans', choose: onAcceptWithCompact },
  ];
  return (
    <DropdownMenu modal={false}>
      <DropdownMenuTrigger asChild>
        <TextButton className="group/accept bg-success/10 font-medium text-success-text hover:bg-success/20 hover:text-success-text">
          <Check />
          Accept Plan
          <ChevronDown className="transition-transform group-data-[state=open]/accept:rotate-180" />
        </TextButton>
      </DropdownMenuTrigger>
      <StyledDropdownMenuContent align="end" className="z-floating-menu min-w-[280px]">
        {choices.map(({ title, note, choose }) => (
          <StyledDropdownMenuItem
            key={title}
            className="h-auto flex-col items-start gap-0.5 py-2"
            onSelect={() => choose()}
          >
            <span className="font-medium">{title}</span>
            <span className="text-xs text-muted-foreground">{note}</span>
          </StyledDropdownMenuItem>
        ))}
      </StyledDropdownMenuContent>
    </DropdownMenu>
  );
}

/**
 * Leaves the start of a growing text in view, so that it can be read. When the reader has scrolled to the end, the box
 * follows it.
 */
function followReader(box: HTMLElement | null) {
  if (!(box?.firstElementChild instanceof HTMLElement)) return undefined;
  const follower = new ScrollFollower(box, box.firstElementChild);
  follower.start();
  follower.release();
  return () => follower.dispose();
}

function useThrottled(text: string, isThrottled: boolean): string {
  const [shown, setShown] = useState(text);
  const shownAt = useRef<number>(undefined);
  useEffect(() => {
    if (!isThrottled) return undefined;
    shownAt.current ??= Date.now();
    const show = () => {
      shownAt.current = Date.now();
      setShown(text);
    };
    const timer = setTimeout(show, shownAt.current + STREAMING_BUFFER_CONFIG.CONTENT_THROTTLE_MS - Date.now());
    return () => clearTimeout(timer);
  }, [text, isThrottled]);
  return isThrottled ? withoutUnfinishedMarkup(shown) : text;
}
