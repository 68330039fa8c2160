/*
 * Holds the progress of the wizard as plain data and computes the next state from the present one
 * and an event, without side effects. An attempt to sign in or to save a key runs from
 * 'attempt-began' to 'saved', 'attempt-failed' or 'attempt-cancelled', and the fields that belong
 * to it are reset together through `NO_ATTEMPT`. Two helper functions decide the order of the
 * steps, in which the Git Bash step appears only on Windows without Git Bash.
 */
import type { AgentProvider, SignInWay } from '@zorva-agent/core';
import type { GitBashStatus } from '../../../shared/records.ts';
import type { ApiSetupMethod } from './setup-methods.ts';

export type OnboardingStep = 'welcome' | 'git-bash' | 'api-setup' | 'credentials' | 'complete';
export type CredentialStatus = 'idle' | 'validating' | 'success' | 'error';

export interface DeviceCode {
  userCode: string;
  verificationUri: string;
}

export interface OnboardingState {
  step: OnboardingStep;
  apiSetupMethod: ApiSetupMethod | null;
  credentialStatus: CredentialStatus;
  /**
   * Shared by the credential attempts and the Git Bash step. A refused path sets it without making
   * `credentialStatus` 'error'.
   */
  errorMessage?: string;
  /** The Claude sign-in has started, and its page shows a code that the user must paste here. */
  isWaitingForCode: boolean;
  copilotDeviceCode?: DeviceCode;
  /** Undefined until the main process has answered. */
  signInWays?: Record<AgentProvider, SignInWay>;
  isExistingUser: boolean;
  gitBashStatus?: GitBashStatus;
  /**
   * True from the start until the first check has ended, while the next field covers repeated
   * checks.
   */
  isCheckingGitBash: boolean;
  isRecheckingGitBash: boolean;
}

export type OnboardingEvent =
  | { type: 'continue' | 'back' | 'clear-error' }
  | { type: 'select-method'; method: ApiSetupMethod }
  | { type: 'attempt-began' | 'attempt-cancelled' | 'code-awaited' | 'saved' }
  | { type: 'sign-in-ways'; ways: Record<AgentProvider, SignInWay> }
  | { type: 'device-code'; code: DeviceCode }
  | { type: 'attempt-failed'; message: string; isWaitingForCode: boolean }
  | { type: 'git-bash-refused'; message: string }
  | { type: 'git-bash-rechecking' }
  /** `status` is absent if the check itself has failed. */
  | { type: 'git-bash-checked'; status?: GitBashStatus };

/**
 * The undefined values must be written out, because a spread only overwrites keys that are
 * present.
 */
const NO_ATTEMPT = {
  credentialStatus: 'idle',
  errorMessage: undefined,
  isWaitingForCode: false,
  copilotDeviceCode: undefined,
} as const;

export const INITIAL_STATE: OnboardingState = {
  ...NO_ATTEMPT,
  step: 'welcome',
  apiSetupMethod: null,
  isExistingUser: false,
  isCheckingGitBash: true,
  isRecheckingGitBash: false,
};

export function reduceOnboarding(state: OnboardingState, event: OnboardingEvent): OnboardingState {
  switch (event.type) {
    case 'continue':
      return { ...state, step: stepAfter(state) };
    case 'back':
      // Going back drops the running attempt and its error. The last step cannot be left this way,
      // because it is reached after the save.
      return state.step === 'complete' ? state : { ...state, ...NO_ATTEMPT, step: stepBefore(state) };
    case 'select-method':
      return { ...state, ...NO_ATTEMPT, apiSetupMethod: event.method };
    case 'attempt-began':
      // Keeps `isWaitingForCode`, so that the code field stays in place while the code is checked.
      return { ...state, credentialStatus: 'validating', errorMessage: undefined };
    case 'attempt-cancelled':
      return { ...state, ...NO_ATTEMPT };
    case 'code-awaited':
      // The status returns to 'idle', which enables the code field that 'validating' disables.
      return { ...state, ...NO_ATTEMPT, isWaitingForCode: true };
    case 'sign-in-ways':
      return { ...state, signInWays: event.ways };
    case 'device-code':
      return { ...state, copilotDeviceCode: event.code };
    case 'attempt-failed':
      // The reset comes first, since the later keys must win over it. With `isWaitingForCode` true
      // the user can try another code, and with false the sign-in has to start again.
      return {
        ...state,
        ...NO_ATTEMPT,
        credentialStatus: 'error',
        errorMessage: event.message,
        isWaitingForCode: event.isWaitingForCode,
      };
    case 'saved':
      return { ...state, ...NO_ATTEMPT, credentialStatus: 'success', step: 'complete' };
    case 'clear-error':
      return { ...state, errorMessage: undefined };
    case 'git-bash-refused':
      return { ...state, errorMessage: event.message };
    case 'git-bash-rechecking':
      return { ...state, isRecheckingGitBash: true };
    case 'git-bash-checked':
      // A failed check keeps the last known status but still ends both checking flags. A success
      // moves the wizard on only from the Git Bash step. If the condition is false or undefined,
      // the spread adds nothing.
      return {
        ...state,
        gitBashStatus: event.status ?? state.gitBashStatus,
        isCheckingGitBash: false,
        isRecheckingGitBash: false,
        ...(state.step === 'git-bash' && event.status?.found && { step: 'api-setup', errorMessage: undefined }),
      };
  }
}

function stepAfter(state: OnboardingState): OnboardingStep {
  if (state.step === 'welcome') return lacksGitBash(state) ? 'git-bash' : 'api-setup';
  if (state.step === 'git-bash') return 'api-setup';
  // Without a chosen method the user stays on 'api-setup'. The steps 'credentials' and 'complete'
  // return themselves.
  return state.step === 'api-setup' && state.apiSetupMethod ? 'credentials' : state.step;
}

function stepBefore(state: OnboardingState): OnboardingStep {
  if (state.step === 'credentials') return 'api-setup';
  // On Windows without Git Bash, 'api-setup' leads back to 'git-bash', and otherwise to 'welcome'.
  return state.step === 'api-setup' && lacksGitBash(state) ? 'git-bash' : 'welcome';
}

function lacksGitBash({ gitBashStatus }: OnboardingState): boolean {
  // An unknown status counts as no lack, so a check without an answer does not block the user.
  return gitBashStatus?.platform === 'win32' && !gitBashStatus.found;
}
