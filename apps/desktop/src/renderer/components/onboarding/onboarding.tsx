import type { LlmConnection } from '@zorva-agent/core';
import { useState } from 'react';
import { llmConnectionsAtom } from '@/atoms/connections.ts';
import { store } from '@/atoms/store.ts';
import { OnboardingWizard } from './onboarding-wizard.tsx';
import { StepFrame } from './primitives.tsx';
import { ReauthScreen } from './reauth-screen.tsx';
import { useOnboarding, type UseOnboardingOptions } from './use-onboarding.ts';

/** What a window shows as long as no connection can sign in. The wizard alone is for a user who has none. */
export function Onboarding({ onComplete }: { onComplete: () => void }) {
  // Later changes are what the wizard itself stores.
  const [connections] = useState(() => store.get(llmConnectionsAtom));
  const [signIn, setSignIn] = useState<{ connection?: LlmConnection }>();
  const again = { ...signIn, initialStep: 'api-setup', onDismiss: () => setSignIn(undefined) } as const;
  return (
    <StepFrame>
      {connections.length > 0 && !signIn ? (
        <ReauthScreen connections={connections} onSignIn={(connection) => setSignIn({ connection })} />
      ) : (
        <Wizard onComplete={onComplete} {...(signIn && again)} />
      )}
    </StepFrame>
  );
}

function Wizard(options: UseOnboardingOptions) {
  return <OnboardingWizard onboarding={useOnboarding({ ...options, makesDefault: true })} />;
}
