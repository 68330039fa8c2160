import type { TypedError } from '@zorva-agent/core';
import { reasonOf } from '@zorva-agent/core/utils';
import { buildWindowsSkillsDirError } from '../backend/events/index.ts';
import { runErrorDiagnostics } from '../errors/index.ts';
import { getLastApiError } from '../interceptor/index.ts';
import type { ClaudeRun } from './claude-run.ts';
import { CredentialsMissingError } from '../core/connection-access.ts';

export interface FailedTurn {
  error: unknown;
  /** Absent when it was not even started. */
  run?: ClaudeRun;
  cwd: string;
  connectionSlug?: string;
}

/** For a failure that no message of the runtime has told. */
export async function explainFailure({ error, run, ...place }: FailedTurn): Promise<TypedError> {
  if (error instanceof CredentialsMissingError) return { code: 'invalid_credentials', ...error.definition };
  const stderr = run?.stderr ?? '';
  const apiError = run ? getLastApiError(run.id) : null;
  return (
    buildWindowsSkillsDirError(`${reasonOf(error)}\n${stderr}`) ??
    runErrorDiagnostics({ error, stderr, apiError, ...place })
  );
}
