import type { ErrorCode, TypedError } from '@zorva-agent/core';
import { reasonOf } from '@zorva-agent/core/utils';
import { withoutSecrets } from '../../utils/index.ts';
import { RETRY } from '../errors/definitions.ts';
import { codeOfAnswer, ERROR_DEFINITIONS, parseError } from '../errors/index.ts';

/** The explanations of one runtime. They replace common explanations that name another provider. */
export type OwnExplanations = Partial<Record<ErrorCode, Explanation>>;

export type Explanation = Pick<TypedError, 'code' | 'title' | 'message' | 'retryDelayMs'>;

export class ExplainedError extends Error {
  readonly explanation: Explanation;

  constructor(explanation: Explanation, message = explanation.message) {
    super(message);
    this.explanation = explanation;
  }
}

export function signInRequired(message: string): Explanation {
  return { code: 'invalid_credentials', title: 'Authentication Required', message };
}

/** Returns the error for a request whose process has ended. The user sees its text unchanged. */
export function connectionLost(runtimeName: string): ExplainedError {
  const message = `Connection to ${runtimeName} lost`;
  return new ExplainedError({ code: 'unknown_error', title: 'Error', message });
}

export function explainCode(code: ErrorCode, ownExplanations: OwnExplanations): Explanation {
  return ownExplanations[code] ?? { code, ...ERROR_DEFINITIONS[code] };
}

/** Explains a provider's response with a status of 400 or more. */
export function explainAnswer(
  answer: { status: number; message: string },
  ownExplanations: OwnExplanations,
): Explanation {
  return explainCode(codeOfAnswer(answer), ownExplanations);
}

export function explainFailure(failure: unknown, ownExplanations: OwnExplanations): TypedError {
  const originalError = withoutSecrets(reasonOf(failure));
  const parsed = parseError(failure);
  const own = failure instanceof ExplainedError ? failure.explanation : ownExplanations[parsed.code];
  return { ...(own ? { ...own, actions: [RETRY], canRetry: true } : parsed), originalError };
}
