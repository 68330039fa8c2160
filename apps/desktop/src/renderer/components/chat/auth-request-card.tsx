import type { Message } from '@zorva-agent/core';
import { explainReason } from '@zorva-agent/core/utils';
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { Spinner } from '@zorva-agent/ui/ui/spinner.tsx';
import { CircleCheck, CircleX } from 'lucide-react';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { CredentialForm } from '@/components/input/credential-form.tsx';
import { AnswerBar } from '@/components/input/requests/answer-bar.tsx';
import { Button } from '@/components/ui/button.tsx';
import { reportFailure } from '@/lib/failure.ts';
import { raiseWindowEvent } from '@/lib/window-events.ts';
import type { CredentialResponse } from '../../../shared/types.ts';

const PROVIDERS = { oauth: 'OAuth', 'oauth-google': 'Google', 'oauth-slack': 'Slack', 'oauth-microsoft': 'Microsoft' };

const OUTCOMES = {
  completed: {
    word: 'Connected',
    Icon: CircleCheck,
    look: 'bg-success/3 text-success-text shadow-tinted [--shadow-color:var(--success-rgb)]',
  },
  cancelled: { word: 'Cancelled', Icon: CircleX, look: 'bg-foreground-3 text-foreground/70 shadow-minimal' },
  failed: {
    word: 'Failed',
    Icon: CircleX,
    look: 'bg-destructive/3 text-destructive-text shadow-tinted [--shadow-color:var(--destructive-rgb)]',
  },
};

interface AuthRequestCardProps {
  message: Message;
  sessionId: string;
  /** True until the user sends another message. After that, a settled card is shown smaller. */
  isInteractive?: boolean;
  /** Set if the card has just arrived. Only then may it take the focus. */
  isNew?: boolean;
}

/** An agent's request for access to a source. It shows a form or a sign-in button, and later the result. */
export function AuthRequestCard({ message, sessionId, isInteractive = true, isNew = false }: AuthRequestCardProps) {
  const { authStatus: status = 'failed', authSourceName, authEmail, authWorkspace, authError } = message;
  if (status === 'pending') return <PendingCard message={message} sessionId={sessionId} isNew={isNew} />;
  const { word, Icon, look } = OUTCOMES[status];
  return (
    <div className={cn('rounded-[8px] px-4 py-3', look, !isInteractive && 'w-fit max-w-full select-none')}>
      <AuthCardHeader icon={<Icon className="size-4" />} title={`${authSourceName} ${word}`}>
        {status === 'completed' && authEmail && <p>Signed in as {authEmail}</p>}
        {status === 'completed' && authWorkspace && isInteractive && <p>Workspace: {authWorkspace}</p>}
        {status === 'failed' && authError && <p>{explainReason(authError)}</p>}
      </AuthCardHeader>
    </div>
  );
}

function PendingCard({ message, sessionId, isNew }: AuthRequestCardProps) {
  const { authRequestId: requestId = '', authRequestType: type = 'credential', authSourceName: name } = message;
  const [waitsFor, setWaitsFor] = useState<'answer' | 'browser' | null>(null);
  const cardRef = useRef<HTMLDivElement>(null);

  // Does not take the focus while the user is typing. Otherwise, the rest of the sentence and its Enter would be stored
  // as the source's key.
  useEffect(() => {
    if (isNew && !isTyping()) cardRef.current?.querySelector('input')?.focus({ preventScroll: true });
  }, [isNew]);

  async function ask(what: 'answer' | 'browser', failure: string, request: () => Promise<void>): Promise<void> {
    setWaitsFor(what);
    try {
      await request();
    } catch (error) {
      reportFailure(failure, error);
    }
    // Enables the card, so that the user can try again after a failure. After a success, another card has already
    // replaced this one.
    setWaitsFor(null);
  }

  const respond = (response: CredentialResponse) =>
    ask('answer', '回答を送信できませんでした', async () => {
      const isTaken = await window.appBridge.respondToCredential(sessionId, requestId, response);
      if (!isTaken) throw new Error('このリクエストはすでに終了しています。');
      // The form disappears now. If it had the focus, the composer gets it.
      const focused = document.activeElement;
      if (focused === document.body || cardRef.current?.contains(focused)) {
        raiseWindowEvent('zorva:focus-input', { sessionId });
      }
    });

  const signIn = () =>
    ask('browser', 'サインインを開始できませんでした', () =>
      window.appBridge.sessionCommand(sessionId, { type: 'startOAuth', requestId }),
    );

  return (
    <div ref={cardRef} className="overflow-clip rounded-[8px] bg-background shadow-minimal">
      {type === 'credential' ? (
        <CredentialForm
          // Clears the form if the server changes, because the text was meant for the server that was shown before.
          key={message.authSourceUrl}
          request={questionOf(message)}
          autoFocus={false}
          isSubmitting={waitsFor !== null}
          onResponse={respond}
        >
          <AuthCardHeader title={`${name} Authentication`}>{message.authDescription}</AuthCardHeader>
          <Destination message={message} />
        </CredentialForm>
      ) : waitsFor === 'browser' ? (
        <AuthCardHeader className="p-4" icon={<Spinner className="text-xs" />} title={`${name} Authenticating...`}>
          Complete authentication in your browser
        </AuthCardHeader>
      ) : (
        <>
          <AuthCardHeader className="p-4" title={`${name} ${PROVIDERS[type]}${type === 'oauth' ? '' : ' Sign-In'}`}>
            {message.authDescription}
          </AuthCardHeader>
          <Destination message={message} className="px-4 pb-4" />
          <AnswerBar>
            <Button size="sm" data-tutorial="oauth-sign-in-button" disabled={waitsFor !== null} onClick={signIn}>
              Sign in with {PROVIDERS[type]}
            </Button>
            <Button
              size="sm"
              variant="ghost"
              disabled={waitsFor !== null}
              onClick={() => respond({ type: 'credential', cancelled: true })}
            >
              Cancel
            </Button>
          </AnswerBar>
        </>
      )}
    </div>
  );
}

/**
 * Shows the server that receives what the user enters here. The agent writes all other texts on the card, so these
 * could name a wrong server.
 */
function Destination({ message, className }: { message: Message; className?: string }) {
  const { authSourceUrl: address = '', authError: notice } = message;
  if (!URL.canParse(address)) return null;
  const { protocol, host, origin } = new URL(address);
  return (
    <div className={cn('space-y-1 text-xs wrap-anywhere', className)}>
      {notice && (
        <p role="alert" className="text-destructive-text">
          {notice}
        </p>
      )}
      <p>
        接続先: <strong className="font-medium">{protocol === 'https:' ? host : origin}</strong>
      </p>
    </div>
  );
}

function AuthCardHeader(props: { icon?: ReactNode; title: string; className?: string; children?: ReactNode }) {
  return (
    <div className={cn('flex gap-2.5', props.className)}>
      {props.icon && <span className="flex h-5 shrink-0 items-center">{props.icon}</span>}
      <div className="min-w-0 wrap-anywhere">
        <p className="text-sm leading-5 font-medium">{props.title}</p>
        <div className="mt-0.5 text-xs opacity-70 empty:hidden">{props.children}</div>
      </div>
    </div>
  );
}

function questionOf(message: Message) {
  return {
    requestId: message.authRequestId,
    mode: message.authCredentialMode,
    labels: message.authLabels,
    hint: message.authHint,
    headerName: message.authHeaderName,
    headerNames: message.authHeaderNames,
    sourceUrl: message.authSourceUrl,
    passwordRequired: message.authPasswordRequired,
  };
}

function isTyping(): boolean {
  const field = document.activeElement;
  if (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement) return field.value !== '';
  return field instanceof HTMLElement && field.isContentEditable && Boolean(field.textContent);
}
