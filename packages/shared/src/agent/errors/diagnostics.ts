import { existsSync } from 'node:fs';
import type { TypedError } from '@zorva-agent/core';
import { explainReason } from '@zorva-agent/core/utils';
import { withoutSecrets } from '../../utils/index.ts';
import type { LastApiError } from '../interceptor/index.ts';
import { checkConnection } from './connection-check.ts';
import { openSettings, RETRY } from './definitions.ts';
import { extractErrorMessages } from './parse-error.ts';
import { mapSDKErrorToTypedError } from './sdk-errors.ts';

/** A run of the Claude runtime that ended with an error which its messages do not contain. */
export interface FailedRun {
  error: unknown;
  /** The text from the runtime's error stream. */
  stderr: string;
  /** The folder in which the runtime was started. */
  cwd: string;
  /** The latest failed response of the model's provider in the same run. */
  apiError: LastApiError | null;
  /** The session's connection. Absent means the default one. */
  connectionSlug?: string;
}

type Finding = Pick<TypedError, 'code' | 'title' | 'message'>;

/** Checks whether the runtime has lost the conversation. The caller can then start a new one. */
export function isConversationLost({ error, stderr }: Pick<FailedRun, 'error' | 'stderr'>): boolean {
  return /No conversation found with session ID/.test(`${extractErrorMessages(error)} ${stderr}`);
}

/**
 * Checks whether the runtime could not read its configuration file. After `resetClaudeConfigCheck`, the next start
 * repairs it.
 */
export function isRuntimeConfigDamaged({ stderr }: Pick<FailedRun, 'stderr'>): boolean {
  return /\.claude\.json\b.*(corrupted|JSON)/.test(stderr);
}

/** Finds the cause of the failure. Takes at most a few seconds and never rejects. */
export async function runErrorDiagnostics(run: FailedRun): Promise<TypedError> {
  const { apiError, connectionSlug } = run;
  const text = extractErrorMessages(run.error);
  const result = /^Claude Code returned an error result: ([^]*)/.exec(text)?.[1];
  if (result) return mapSDKErrorToTypedError({ text: result, apiError });

  const localCause = findLocalCause(run, text);
  if (localCause) return toTypedError(localCause, run, []);
  const { detail, problem } = await checkConnection(connectionSlug);
  // The latest failed response is shown only as a detail, because the runtime may have recovered from it.
  const answers = apiError ? [`API error: ${apiError.status} - ${apiError.message}`] : [];
  return toTypedError(problem ?? findRefusal(apiError) ?? AGENT_STOPPED, run, [...answers, detail]);
}

const AGENT_STOPPED: Finding = {
  code: 'unknown_error',
  title: 'エージェントの停止',
  message: 'エージェントのプログラムが予期せず終了しました。しばらくしてから、もう一度お試しください。',
};

/** Explains the latest failed response if its status can end a run. Otherwise returns undefined. */
function findRefusal(apiError: LastApiError | null): Finding | undefined {
  if (!apiError || !([401, 402, 429].includes(apiError.status) || apiError.status >= 500)) return undefined;
  return mapSDKErrorToTypedError({ code: 'unknown', text: String(apiError.status), apiError });
}

function findLocalCause(run: FailedRun, text: string): Finding | undefined {
  const code = 'unknown_error';
  // If the session's folder is missing, the SDK wrongly reports that the program is missing.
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
