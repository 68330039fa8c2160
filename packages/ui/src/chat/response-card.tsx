import { Check, ChevronDown, FileText } from 'lucide-react';
import { useState } from 'react';
import { cn } from '../lib/cn.ts';
import { CopyAction, FullscreenButton, SHOWN_ON_HOVER, TextButton } from '../ui/buttons.tsx';
import { PlanStrip } from '../ui/plan-strip.tsx';
import { Spinner } from '../ui/spinner.tsx';
import {
  DropdownMenu,
  DropdownMenuTrigger,
  StyledDropdownMenuContent,
  StyledDropdownMenuItem,
} from '../ui/styled-dropdown.tsx';
import { DocumentFormattedMarkdownOverlay } from './document-overlay.tsx';
import { isResponseBuffering } from './hold-back.ts';
import { ReadingBox, type ReadingBoxProps } from './reading-box.tsx';

interface ResponseCardProps extends Omit<ReadingBoxProps, 'texts' | 'isArriving'> {
  text: string;
  /** All texts of the turn that are shown. `text` is the last one. */
  texts?: ReadingBoxProps['texts'];
  isStreaming?: boolean;
  streamStartTime?: number;
  variant?: 'response' | 'plan';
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
  // The full-screen view keeps its text while the agent continues with the next one.
  const [fullscreenText, setFullscreenText] = useState<string>();
  // A text that was shown once is not hidden again.
  const [isShown, setShown] = useState(false);
  const isHeldBack = !isShown && isResponseBuffering({ text, isStreaming, streamStartTime });
  if (!isShown && !isHeldBack) setShown(true);
  const isArriving = isStreaming && variant !== 'plan';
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
          onClick={() => setFullscreenText(text)}
        />
      )}
      <div className="overflow-hidden rounded-[inherit]">
        {variant === 'plan' && <PlanStrip />}
        <ReadingBox
          {...props}
          texts={props.texts ?? [{ text, isStreaming, isComment: false }]}
          isArriving={isArriving}
        />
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
      {fullscreenText !== undefined && (
        <DocumentFormattedMarkdownOverlay
          isOpen
          onClose={() => setFullscreenText(undefined)}
          content={fullscreenText}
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
