/*
 * Turns the error that ended a turn into one typed error, taking the first explanation that fits:
 * missing credentials, a skills folder problem on Windows, then general diagnostics.
 */
import type { TypedError } from '@zorva-agent/core';
import { reasonOf } from '@zorva-agent/core/utils';
import { buildWindowsSkillsDirError } from '../backend/events/index.ts';
import { CredentialsMissingError } from '../core/connection-access.ts';
import { runErrorDiagnostics } from '../errors/index.ts';
import { getLastApiError } from '../interceptor/index.ts';
import type { ClaudeRun } from './claude-run.ts';

interface FailedTurn {
  error: unknown;
  /** Absent if the runtime was not started. */
  run?: ClaudeRun;
  cwd: string;
  connectionSlug?: string;
}

/** Explains a failure that the runtime has not reported in its messages. */
export async function explainFailure({ error, run, ...place }: FailedTurn): Promise<TypedError> {
  if (error instanceof CredentialsMissingError) return { code: 'invalid_credentials', ...error.definition };
  // A turn can fail before there is a run, and then the diagnostics work with the error alone.
  const stderr = run?.stderr ?? '';
  const apiError = run ? getLastApiError(run.id) : null;
  // The narrow check goes first, because the diagnostics accept whatever is left.
  return (
    buildWindowsSkillsDirError(`${reasonOf(error)}\n${stderr}`) ??
    runErrorDiagnostics({ error, stderr, apiError, ...place })
  );
}
