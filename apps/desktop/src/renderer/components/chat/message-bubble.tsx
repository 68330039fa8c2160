/*
 * Draws the messages that are not part of the conversation itself, and chooses the form by role: a
 * box for errors, a box for warnings, and a single line with an icon for everything else. An error
 * can also offer a button to the AI settings and a collapsed list of technical details. That list
 * carries the data-search-exclude attribute, which the search in find-text.ts skips, so hidden
 * lines give no matches.
 */
import type { Message } from '@zorva-agent/core';
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { ChevronRight, CircleAlert, CircleCheck, Info, TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import { Button } from '@/components/ui/button.tsx';
import { AnimatedCollapsibleContent } from '@/components/ui/collapsible.tsx';
import { navigate, routes } from '@/lib/navigate.ts';

const LEVELS = {
  info: { Icon: Info, color: 'text-muted-foreground' },
  warning: { Icon: TriangleAlert, color: 'text-info-text' },
  error: { Icon: CircleAlert, color: 'text-destructive-text' },
  success: { Icon: CircleCheck, color: 'text-success-text' },
};

/** After these errors, the user needs other credentials to continue. */
const CREDENTIAL_ERRORS: Message['errorCode'][] = ['invalid_api_key', 'invalid_credentials', 'expired_oauth_token'];

/**
 * The longest part of the original error that is shown, in UTF-16 units.
 */
const RAW_LENGTH = 200;

/** A notice, a warning or an error. It comes neither from the user nor from the agent. */
export function MessageBubble({ message }: { message: Message }) {
  if (message.role === 'error') return <ErrorMessage message={message} />;
  if (message.role === 'warning') {
    return (
      <div className="w-fit max-w-[80%] rounded-lg bg-info/10 px-4 py-3 wrap-anywhere text-info-text select-none">
        <div className="mb-0.5 text-xs font-semibold opacity-70">Warning</div>
        <p className="text-sm">{message.content}</p>
      </div>
    );
  }
  // The first fallback is for a message without a level. The second is for a level that has no
  // entry in LEVELS, which would otherwise break the destructuring.
  const { Icon, color } = LEVELS[message.infoLevel ?? 'info'] ?? LEVELS.info;
  return (
    <div className={cn('flex gap-2 px-2.5 py-1 text-[13px] leading-5 wrap-anywhere select-none', color)}>
      <Icon className="mt-[4px] size-3 shrink-0" />
      <span>{message.content}</span>
    </div>
  );
}

function ErrorMessage({ message }: { message: Message }) {
  const [isOpen, setIsOpen] = useState(false);
  // Can be empty, and then the button for the details is not drawn either.
  const details = technicalDetails(message);
  return (
    <div className="mt-3 w-fit max-w-[80%] rounded-lg bg-destructive/3 px-4 py-3 wrap-anywhere text-destructive-text shadow-tinted select-text [--shadow-color:var(--destructive-rgb)]">
      <div className="mb-0.5 text-xs font-semibold">{message.errorTitle || 'Error'}</div>
      <p className="text-sm whitespace-pre-wrap">{withoutTitle(message)}</p>
      {CREDENTIAL_ERRORS.includes(message.errorCode) && (
        <Button
          variant="outline"
          size="sm"
          className="mt-2 text-foreground"
          onClick={() => navigate(routes.view.settings('ai'))}
        >
          「設定 → AI」を開く
        </Button>
      )}
      {details.length > 0 && (
        <div data-search-exclude="true">
          <button
            type="button"
            aria-expanded={isOpen}
            onClick={() => setIsOpen(!isOpen)}
            className="focus-ring mt-2 flex items-center gap-1 rounded-sm text-xs opacity-80 select-none hover:opacity-100"
          >
            <ChevronRight className={cn('size-3 transition-transform', isOpen && 'rotate-90')} />
            {isOpen ? 'Hide' : 'Show'} technical details
          </button>
          <AnimatedCollapsibleContent isOpen={isOpen}>
            <div className="mt-2 space-y-0.5 border-t border-destructive/20 pt-2 font-mono text-xs opacity-80">
              {details.map((line, index) => (
                <div key={index}>{line}</div>
              ))}
            </div>
          </AnimatedCollapsibleContent>
        </div>
      )}
    </div>
  );
}

/** Removes the title from the start of the text, because the title is shown separately here. */
function withoutTitle({ content, errorTitle }: Message): string {
  // The 2 stands for the colon and the space. With the title "Failed", the text "Failed: no
  // network" is cut at 8 and becomes "no network". A text that starts in any other way stays
  // whole.
  return errorTitle && content.startsWith(`${errorTitle}: `) ? content.slice(errorTitle.length + 2) : content;
}

/**
 * Adds the original error as a last line, unless it is empty or a line of the details already
 * contains it. The message's own array is not changed, because the longer list is a new one.
 */
function technicalDetails({ errorDetails = [], errorOriginal: raw }: Message): string[] {
  if (!raw || errorDetails.some((line) => line.includes(raw))) return errorDetails;
  // An original of 250 characters shows its first 200 and "...", while one of exactly 200 is shown
  // whole.
  return [...errorDetails, `Raw: ${raw.slice(0, RAW_LENGTH)}${raw.length > RAW_LENGTH ? '...' : ''}`];
}
