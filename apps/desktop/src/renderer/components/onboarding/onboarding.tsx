import type { LlmConnection } from '@zorva-agent/core';
import { type ComponentProps, useEffect, useEffectEvent, useState } from 'react';
import { llmConnectionsAtom } from '@/atoms/connections.ts';
import { store } from '@/atoms/store.ts';
import { reportFailure } from '@/lib/failure.ts';
import { OnboardingWizard } from './onboarding-wizard.tsx';
import { StepFrame } from './primitives.tsx';
import { ReauthScreen } from './reauth-screen.tsx';
import { ResetConfirmationDialog } from './reset-confirmation-dialog.tsx';
import { useOnboarding, type UseOnboardingOptions } from './use-onboarding.ts';

/** Shown in a window as long as no connection can sign in. A user without any connection only sees the wizard. */
export function Onboarding({ onComplete }: { onComplete: () => void }) {
  // Ignores later changes of the list. When the wizard stores a first connection, `Reauth` would otherwise replace the
  // wizard.
  const [connections] = useState(() => store.get(llmConnectionsAtom));
  const [signIn, setSignIn] = useState<{ connection?: LlmConnection }>();
  const again = { ...signIn, initialStep: 'api-setup', onDismiss: () => setSignIn(undefined) } as const;
  return (
    <StepFrame>
      {connections.length > 0 && !signIn ? (
        <Reauth connections={connections} onSetUp={onComplete} onSignIn={(connection) => setSignIn({ connection })} />
      ) : (
        <Wizard onComplete={onComplete} {...(signIn && again)} />
      )}
    </StepFrame>
  );
}

function Reauth({
  onSetUp,
  ...screen
}: Omit<ComponentProps<typeof ReauthScreen>, 'onReset'> & { onSetUp: () => void }) {
  const [isResetting, setIsResetting] = useState(false);
  useSetupElsewhere(onSetUp);

  /** If the reset succeeds, the main process loads the page again, which then shows the wizard. */
  function reset() {
    setIsResetting(false);
    window.appBridge.logout().catch((error: unknown) => reportFailure('アプリをリセットできませんでした', error));
  }

  return (
    <>
      <ReauthScreen {...screen} onReset={() => setIsResetting(true)} />
      <ResetConfirmationDialog open={isResetting} onConfirm={reset} onCancel={() => setIsResetting(false)} />
    </>
  );
}

function Wizard(options: UseOnboardingOptions) {
  const onboarding = useOnboarding({ ...options, makesDefault: true });
  const { step, credentialStatus } = onboarding.state;
  const isOwnSetup = credentialStatus === 'validating' || step === 'complete';
  useSetupElsewhere(() => isOwnSetup || options.onComplete());
  return <OnboardingWizard onboarding={onboarding} />;
}

/** Calls `onSetUp` when the setup is complete, even if another window has completed it. */
function useSetupElsewhere(onSetUp: () => void): void {
  const report = useEffectEvent(onSetUp);
  useEffect(() => {
    const { appBridge } = window;
    let isShown = true;
    const unsubscribe = appBridge.onLlmConnectionsChanged(() => {
      appBridge.getSetupNeeds().then(
        ({ isFullyConfigured }) => isShown && isFullyConfigured && report(),
        (error: unknown) => console.error('[Onboarding] Failed to look for a set-up in another window:', error),
      );
    });
    return () => {
      isShown = false;
      unsubscribe();
    };
  }, []);
}
