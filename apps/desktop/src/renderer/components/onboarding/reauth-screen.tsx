/*
 * Lists the stored connections with what each one lacks and offers to sign in again, to add a
 * connection or to reset the app. The screen only reports these choices, and its parent acts on
 * them. Separately, it asks once whether the credential file itself is the problem and shows the
 * answer above the list.
 */
import type { LlmConnection, LlmConnectionWithStatus } from '@zorva-agent/core';
import { CircleAlert } from 'lucide-react';
import { useEffect, useState } from 'react';
import { ConnectionIcon } from '@/components/entities/connection-icon.tsx';
import { SettingsCard } from '@/components/settings/settings-card.tsx';
import { SettingsRow } from '@/components/settings/settings-row.tsx';
import { Button } from '@/components/ui/button.tsx';
import { CREDENTIAL_ISSUES } from '@/lib/credential-issues.ts';
import { StepError, StepFormLayout, StepIcon } from './primitives.tsx';
import { methodOfConnection } from './setup-methods.ts';

interface ReauthScreenProps {
  connections: readonly LlmConnectionWithStatus[];
  /** Called without a connection if the user wants to add one. */
  onSignIn: (connection?: LlmConnection) => void;
  /**
   * Only asks for a reset. `Onboarding` opens a confirmation dialog before anything is deleted.
   */
  onReset: () => void;
}

/** Shown to a user who has connections, but none that can sign in. */
export function ReauthScreen({ connections, onSignIn, onReset }: ReauthScreenProps) {
  // Undefined at first, so the list appears without waiting for the check.
  const fileIssue = useCredentialFileIssue();
  // The button for a new connection calls `onSignIn` through an arrow function, because the click
  // event would otherwise arrive as the connection. A connection that fits no setup method is
  // listed without a button, since the wizard has no form for it.
  return (
    <StepFormLayout
      icon={
        <StepIcon className="rounded-full bg-info/10 text-info">
          <CircleAlert />
        </StepIcon>
      }
      title="再認証が必要です"
      description="サインインできる接続がありません。会話と設定は保存されています。"
      footer={
        <div className="flex flex-col items-center gap-1">
          <Button variant="ghost" size="sm" className="text-muted-foreground" onClick={() => onSignIn()}>
            + 接続を追加
          </Button>
          <Button variant="ghost" size="sm" className="text-muted-foreground" onClick={onReset}>
            アプリをリセットして最初からやり直す...
          </Button>
        </div>
      }
    >
      {fileIssue && <StepError>{fileIssue}</StepError>}
      <SettingsCard>
        {connections.map((connection) => (
          <SettingsRow
            key={connection.slug}
            label={
              <span className="flex items-center gap-2">
                <ConnectionIcon connection={connection} size={14} />
                <span className="truncate">{connection.name}</span>
              </span>
            }
            description={describeLack(connection)}
          >
            {methodOfConnection(connection) && (
              <Button
                variant="outline"
                size="sm"
                aria-label={`${connection.name} を再認証`}
                onClick={() => onSignIn(connection)}
              >
                再認証
              </Button>
            )}
          </SettingsRow>
        ))}
      </SettingsCard>
    </StepFormLayout>
  );
}

/**
 * Uses the same test as the button in the row: where `methodOfConnection` finds nothing, the text
 * speaks of credentials in general and not of an API key.
 */
function describeLack(connection: LlmConnection): string {
  // Comes first, because an OAuth connection has a sign-in and not a key, whether or not a method
  // fits it.
  if (connection.authType === 'oauth') return 'サインインしていないか、期限が切れています';
  return methodOfConnection(connection) ? 'APIキーがありません' : '認証情報がありません';
}

/** Returns why the file with all credentials cannot be opened. Returns undefined if the file is not the problem. */
function useCredentialFileIssue(): string | undefined {
  const [text, setText] = useState<string>();
  // The empty list of dependencies makes this one check per mount, so a file that changes later is
  // not noticed.
  useEffect(() => {
    // Only the first issue is used, and with an empty list `issue` is undefined. A check that
    // fails is logged and shows no message, since it says nothing about the file.
    window.appBridge.getCredentialHealth().then(
      ({ issues: [issue] }) => {
        // Missing default credentials do not mean that the file is unreadable, and the rows
        // already say what is lacking. For 'file_corrupted', the text is that issue's message,
        // followed by the sentence that the original file is kept under another name.
        if (issue && issue.type !== 'no_default_credentials')
          setText(`${CREDENTIAL_ISSUES[issue.type]}元のファイルは、別の名前で残ります。`);
      },
      (error: unknown) => console.error('Failed to check the credentials:', error),
    );
  }, []);
  return text;
}
