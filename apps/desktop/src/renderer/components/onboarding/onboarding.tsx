import { OnboardingWizard } from './onboarding-wizard.tsx';
import { StepFrame } from './primitives.tsx';
import { useOnboarding } from './use-onboarding.ts';

/** What a window shows as long as the default connection is missing, or has no credential. */
export function Onboarding({ onComplete }: { onComplete: () => void }) {
  const onboarding = useOnboarding({ onComplete, makesDefault: true });
  return (
    <StepFrame>
      <OnboardingWizard onboarding={onboarding} />
    </StepFrame>
  );
}
