import { existsSync } from 'node:fs';
import type { TypedError } from '@zorva-agent/core';
import { explainReason } from '@zorva-agent/core/utils';
import type { LastApiError } from '../interceptor/index.ts';
import { checkConnection } from './connection-check.ts';
import { openSettings, RETRY } from './definitions.ts';
import { extractErrorMessages } from './parse-error.ts';
import { mapSDKErrorToTypedError } from './sdk-errors.ts';
import { withoutSecrets } from '../../utils/index.ts';

/** A run of the Claude runtime has ended with an error that none of its messages has told. */
export interface FailedRun {
  error: unknown;
  /** What the runtime wrote to its error stream. */
  stderr: string;
  /** The folder in which it was started. */
  cwd: string;
  /** What the interceptor has seen in the same run. */
  apiError: LastApiError | null;
  /** The session's connection; absent means the default one. */
  connectionSlug?: string;
}

type Finding = Pick<TypedError, 'code' | 'title' | 'message'>;

/** Whether the runtime does not know the conversation that it was to go on with. A new one can take its place. */
export function isConversationLost({ error, stderr }: Pick<FailedRun, 'error' | 'stderr'>): boolean {
  return /No conversation found with session ID/.test(`${extractErrorMessages(error)} ${stderr}`);
}

/** Whether the runtime could not read its configuration file. `resetClaudeConfigCheck` has the next start repair it. */
export function isRuntimeConfigDamaged({ stderr }: Pick<FailedRun, 'stderr'>): boolean {
  return /\.claude\.json\b.*(corrupted|JSON)/.test(stderr);
}

/** Finds out why. That takes some seconds at most, and never fails. */
export async function runErrorDiagnostics(run: FailedRun): Promise<TypedError> {
  const { apiError, connectionSlug } = run;
  const text = extractErrorMessages(run.error);
  const result = /^Claude Code returned an error result: ([^]*)/.exec(text)?.[1];
  if (result) return mapSDKErrorToTypedError({ text: result, apiError });

  const localCause = findLocalCause(run, text);
  if (localCause) return toTypedError(localCause, run, []);
  const { detail, problem } = await checkConnection(connectionSlug);
  // It is a hint only: the runtime itself tells which answer has ended a turn.
  const answers = apiError ? [`API error: ${apiError.status} - ${apiError.message}`] : [];
  return toTypedError(problem ?? findRefusal(apiError) ?? AGENT_STOPPED, run, [...answers, detail]);
}

const AGENT_STOPPED: Finding = {
  code: 'unknown_error',
  title: 'エージェントの停止',
  message: 'エージェントのプログラムが予期せず終了しました。しばらくしてから、もう一度お試しください。',
};

/** The provider's answer that the runtime met last, when one of its kind can have ended it. */
function findRefusal(apiError: LastApiError | null): Finding | undefined {
  if (!apiError || !([401, 402, 429].includes(apiError.status) || apiError.status >= 500)) return undefined;
  return mapSDKErrorToTypedError({ code: 'unknown', text: String(apiError.status), apiError });
}

function findLocalCause(run: FailedRun, text: string): Finding | undefined {
  const code = 'unknown_error';
  // The SDK says then that the program is missing.
  if (!existsSync(run.cwd))
    return { code, title: 'フォルダがありません', message: `このセッションのフォルダは存在しません: ${run.cwd}` };
  if (/executable not found|Failed to spawn|^error: (Module|preload) not found/m.test(`${text}\n${run.stderr}`))
    return {
      code,
      title: 'エージェントを起動できません',
      message: 'エージェントのプログラムがないか、起動できません。アプリをインストールし直してください。',
    };
  if (/\bENOSPC\b/.test(`${text}\n${run.stderr}`))
    return { code, title: 'ディスクの容量不足', message: explainReason('ENOSPC') };
  if (isRuntimeConfigDamaged(run))
    return {
      code,
      title: '設定ファイルの破損',
      message:
        'エージェントがホームフォルダの設定ファイル .claude.json を読み取れません。修正または削除してから、もう一度お試しください。',
    };
  return undefined;
}

function toTypedError(finding: Finding, { error, stderr }: FailedRun, details: string[]): TypedError {
  const isRefused = finding.code === 'invalid_credentials';
  const said = withoutSecrets([extractErrorMessages(error), stderr.trim()].filter(Boolean).join('\n'));
  return {
    ...finding,
    details: [...details, `Raw error: ${said}`],
    actions: isRefused ? [openSettings('Update credentials')] : [RETRY, openSettings('Check settings')],
    canRetry: !isRefused,
    originalError: said,
  };
}
