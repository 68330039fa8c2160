/*
 * Chooses the component for the current step and connects it to the state and handlers of
 * `useOnboarding`. It keeps no state of its own: the steps receive values and report through
 * callbacks, and a changed state brings the next render. The switch covers every `OnboardingStep`.
 */
import { APISetupStep } from './api-setup-step.tsx';
import { CompletionStep } from './completion-step.tsx';
import { CredentialsStep } from './credentials-step.tsx';
import { GitBashWarning } from './git-bash-warning.tsx';
import { SETUP_METHODS } from './setup-methods.ts';
import type { UseOnboardingReturn } from './use-onboarding.ts';
import { WelcomeStep } from './welcome-step.tsx';

/** Shows the current step. It must be inside a `StepFrame` or a `StepOverlay`. */
export function OnboardingWizard({ onboarding }: { onboarding: UseOnboardingReturn }) {
  const { state, handleContinue, handleBack } = onboarding;
  switch (state.step) {
    // `isLoading` lasts until the first Git Bash check has ended. Before that, the reducer would
    // take the unknown status as no lack and skip the Git Bash step.
    case 'welcome':
      return (
        <WelcomeStep
          isExistingUser={state.isExistingUser}
          isLoading={state.isCheckingGitBash}
          onContinue={handleContinue}
        />
      );
    // The message is passed without a status, because a refused path leaves `credentialStatus`
    // alone.
    case 'git-bash':
      return (
        <GitBashWarning
          isRechecking={state.isRecheckingGitBash}
          errorMessage={state.errorMessage}
          onBrowse={onboarding.handleBrowseGitBash}
          onUsePath={onboarding.handleUseGitBashPath}
          onRecheck={onboarding.handleRecheckGitBash}
          onClearError={onboarding.handleClearError}
          onBack={handleBack}
        />
      );
    case 'api-setup':
      return (
        <APISetupStep
          selectedMethod={state.apiSetupMethod}
          onSelect={onboarding.handleSelectApiSetupMethod}
          onContinue={handleContinue}
          onBack={handleBack}
        />
      );
    // Renders nothing without a method, which the reducer also requires before it moves on from
    // 'api-setup'. `signInWay` is undefined until the ways have arrived, and is looked up by the
    // provider segment of the method.
    case 'credentials':
      return (
        state.apiSetupMethod && (
          <CredentialsStep
            apiSetupMethod={state.apiSetupMethod}
            status={state.credentialStatus}
            errorMessage={state.errorMessage}
            connection={onboarding.editing}
            signInWay={state.signInWays?.[SETUP_METHODS[state.apiSetupMethod].segment]}
            isWaitingForCode={state.isWaitingForCode}
            copilotDeviceCode={state.copilotDeviceCode}
            onSelectMethod={onboarding.handleSelectApiSetupMethod}
            onSubmit={onboarding.handleSubmitCredential}
            onStartOAuth={onboarding.handleStartOAuth}
            onSubmitAuthCode={onboarding.handleSubmitAuthCode}
            onCancelOAuth={onboarding.handleCancelOAuth}
            onBack={handleBack}
          />
        )
      );
    // The reducer has no step after this one, so 'continue' leaves `step` at 'complete'.
    case 'complete':
      return <CompletionStep status="complete" onFinish={handleContinue} />;
  }
}
