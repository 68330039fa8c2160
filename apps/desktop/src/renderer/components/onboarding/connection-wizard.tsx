import type { LlmConnection } from '@zorva-agent/core';
import { OnboardingWizard } from './onboarding-wizard.tsx';
import { StepOverlay } from './step-overlay.tsx';
import { useOnboarding } from './use-onboarding.ts';

interface ConnectionWizardProps {
  /** The one to sign in to again. Without it, one is added. */
  connection?: LlmConnection;
  /** The user has given up. */
  onClose: () => void;
  /** The connection is saved, and the user has pressed the last button. */
  onFinish: () => void;
}

/** The wizard above the whole window, for as long as it is mounted. */
export function ConnectionWizard({ connection, onClose, onFinish }: ConnectionWizardProps) {
  const onboarding = useOnboarding({ initialStep: 'api-setup', connection, onDismiss: onClose, onComplete: onFinish });
  return (
    <StepOverlay title={connection ? '再認証' : '接続を追加'} onClose={onClose}>
      <OnboardingWizard onboarding={onboarding} />
    </StepOverlay>
  );
}
