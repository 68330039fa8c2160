import type { LlmConnection, SetupNeeds } from '@zorva-agent/core';
import { explainFailure } from '@zorva-agent/core/utils';
import { useEffect, useEffectEvent, useReducer, useRef, useState } from 'react';
import type { ApiKeySubmitData } from './api-key-form.ts';
import { type Attempt, resolveSlugForMethod, succeeded, tryCode, tryKey, trySignIn } from './attempts.ts';
import { INITIAL_STATE, type OnboardingEvent, type OnboardingStep, reduceOnboarding } from './onboarding-state.ts';
import { type ApiSetupMethod, methodOfConnection, SETUP_METHODS } from './setup-methods.ts';

export interface UseOnboardingOptions {
  onComplete: () => void;
  /** Called when the user goes back from the first step. */
  onDismiss?: () => void;
  initialStep?: OnboardingStep;
  initialSetupNeeds?: SetupNeeds;
  /**
   * The connection that receives a new credential. The method stays the same, and a sign-in starts at once. Without
   * this, a new connection is added.
   */
  connection?: LlmConnection;
  /** Makes the saved connection the default. */
  makesDefault?: boolean;
}

export type UseOnboardingReturn = ReturnType<typeof useOnboarding>;

/**
 * The state of one run through the wizard. When the component is removed, everything that is still running is
 * cancelled.
 */
export function useOnboarding(options: UseOnboardingOptions) {
  const { onComplete, onDismiss, makesDefault } = options;
  const [{ editing, initialState }] = useState(() => startOf(options));
  const [state, dispatch] = useReducer(reduceOnboarding, initialState);
  const method = state.apiSetupMethod;
  // If the user changes to another method, such as a key instead of a sign-in, a new connection is created.
  const edited = method === initialState.apiSetupMethod ? editing : undefined;

  // Cancels all attempts that were started since the user last went back. Cancelling only the latest one is not enough,
  // because a Claude sign-in continues after the attempt that started it.
  const attempts = useRef<AbortController>(null);
  // A sign-in stores its connection before it loads the models, which may fail. The next attempt then uses the same
  // slug, so that it does not create a second connection.
  const signInSlugs = useRef<Partial<Record<ApiSetupMethod, string>>>({});

  function cancelAttempts(): void {
    attempts.current?.abort();
    attempts.current = null;
  }

  async function run(attemptBy: (method: ApiSetupMethod) => Attempt): Promise<void> {
    if (state.credentialStatus === 'validating') return;
    const { signal } = (attempts.current ??= new AbortController());
    const report = (event: OnboardingEvent) => !signal.aborted && dispatch(event);
    report({ type: 'attempt-began' });
    try {
      if (!method) throw new Error('Select an authentication method first.');
      const slug = edited?.slug ?? signInSlugs.current[method] ?? (await resolveSlugForMethod(method));
      signal.throwIfAborted();
      const setup = await attemptBy(method)(slug, signal);
      signal.throwIfAborted();
      if (setup === 'needs-code') return dispatch({ type: 'code-awaited' });
      if (SETUP_METHODS[method].screen.kind === 'sign-in') signInSlugs.current[method] = slug;
      const failure = 'Failed to save configuration';
      await succeeded(window.appBridge.setupLlmConnection({ slug, ...setup }), failure);
      if (makesDefault) await succeeded(window.appBridge.setDefaultLlmConnection(slug), failure);
      if (!signal.aborted) attempts.current = null; // nothing is left to cancel
      report({ type: 'saved' });
    } catch (error) {
      // Some errors end the sign-in. Then the user has to start a new one to get another code.
      const isWaitingForCode =
        state.isWaitingForCode && (await window.appBridge.hasClaudeOAuthState().catch(() => false));
      report({ type: 'attempt-failed', message: explainFailure(error), isWaitingForCode });
    }
  }

  const handleStartOAuth = () => run((method) => trySignIn(method, (code) => dispatch({ type: 'device-code', code })));

  const begin = useEffectEvent(() => {
    void checkGitBash(dispatch);
    void findSignInWays(dispatch);
    if (editing && method && SETUP_METHODS[method].screen.kind === 'sign-in') void handleStartOAuth();
  });
  useEffect(() => {
    // Delayed, because React mounts components twice in development, which would open two browser windows.
    const timer = setTimeout(() => begin());
    window.addEventListener('pagehide', cancelAttempts);
    return () => {
      clearTimeout(timer);
      window.removeEventListener('pagehide', cancelAttempts);
      cancelAttempts();
    };
  }, []);

  return {
    state,
    /** The stored connection that receives the credential. */
    editing: edited,
    handleContinue: () => (state.step === 'complete' ? onComplete() : dispatch({ type: 'continue' })),
    handleBack(): void {
      cancelAttempts();
      if (state.step !== initialState.step) return dispatch({ type: 'back' });
      dispatch({ type: 'attempt-cancelled' });
      onDismiss?.();
    },
    handleSelectApiSetupMethod: (method: ApiSetupMethod) => dispatch({ type: 'select-method', method }),
    handleSubmitCredential: (form: ApiKeySubmitData) => run((method) => tryKey(method, form)),
    handleStartOAuth,
    handleSubmitAuthCode: (code: string) => run(() => tryCode(code)),
    handleCancelOAuth(): void {
      cancelAttempts();
      dispatch({ type: 'attempt-cancelled' });
    },
    handleBrowseGitBash: () => window.appBridge.browseForGitBash(),
    async handleUseGitBashPath(path: string): Promise<void> {
      try {
        await succeeded(window.appBridge.setGitBashPath(path), 'Invalid path');
        dispatch({ type: 'git-bash-checked', status: { platform: 'win32', found: true, path } });
      } catch (error) {
        dispatch({ type: 'git-bash-refused', message: explainFailure(error) });
      }
    },
    handleRecheckGitBash(): Promise<void> {
      dispatch({ type: 'git-bash-rechecking' });
      return checkGitBash(dispatch);
    },
    handleClearError: () => dispatch({ type: 'clear-error' }),
  };
}

function startOf({ connection, initialStep = 'welcome', initialSetupNeeds }: UseOnboardingOptions) {
  const apiSetupMethod = connection ? methodOfConnection(connection) : null;
  const step: OnboardingStep = apiSetupMethod ? 'credentials' : initialStep;
  const isExistingUser = initialSetupNeeds?.needsBillingConfig ?? false;
  return {
    editing: apiSetupMethod ? connection : undefined,
    initialState: { ...INITIAL_STATE, step, apiSetupMethod, isExistingUser },
  };
}

async function findSignInWays(dispatch: (event: OnboardingEvent) => void): Promise<void> {
  try {
    dispatch({ type: 'sign-in-ways', ways: await window.appBridge.getSignInWays() });
  } catch (error) {
    console.error('[Onboarding] Failed to find out how people sign in:', error);
  }
}

async function checkGitBash(dispatch: (event: OnboardingEvent) => void): Promise<void> {
  try {
    dispatch({ type: 'git-bash-checked', status: await window.appBridge.checkGitBash() });
  } catch (error) {
    console.error('[Onboarding] Failed to check Git Bash:', error);
    dispatch({ type: 'git-bash-checked' });
  }
}
