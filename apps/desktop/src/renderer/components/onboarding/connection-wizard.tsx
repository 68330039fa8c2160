import type { LlmConnection } from '@zorva-agent/core';
import { OnboardingWizard } from './onboarding-wizard.tsx';
import { StepOverlay } from './step-overlay.tsx';
import { useOnboarding } from './use-onboarding.ts';

interface ConnectionWizardProps {
  /** The connection for which the user signs in again. If it is missing, the wizard adds a new connection. */
  connection?: LlmConnection;
  /** Called when the user cancels. */
  onClose: () => void;
  /** Called after the connection was saved and the user has pressed the last button. */
  onFinish: () => void;
}

/** Shows the wizard in the full window, as long as it is mounted. */
export function ConnectionWizard({ connection, onClose, onFinish }: ConnectionWizardProps) {
  const onboarding = useOnboarding({ initialStep: 'api-setup', connection, onDismiss: onClose, onComplete: onFinish });
  return (
    <StepOverlay title={connection ? '再認証' : '接続を追加'} onClose={onClose}>
      <OnboardingWizard onboarding={onboarding} />
    </StepOverlay>
  );
}
