/*
 * Guides the user through adding a workspace: first a choice, then one of two forms. Both forms
 * get the same props and call `onCreate`, which has the app create the workspace and reports the
 * result to the owner of this screen. The busy state and the error live here, not in the forms.
 */
import type { Workspace } from '@zorva-agent/core';
import { explainFailure } from '@zorva-agent/core/utils';
import { FolderOpen, FolderPlus } from 'lucide-react';
import { lazy, Suspense, useState } from 'react';
import { OptionButton } from '@/components/onboarding/option-button.tsx';
import { StepOverlay } from '@/components/onboarding/step-overlay.tsx';
import { AddWorkspaceStep_CreateNew } from './add-workspace-step-create-new.tsx';
import { AddWorkspaceStep_OpenFolder } from './add-workspace-step-open-folder.tsx';
import { AddWorkspaceContainer } from './workspace-form.tsx';

/**
 * `lazy` needs a default export, so the named one is renamed here.
 */
const Swirl = lazy(async () => ({ default: (await import('./swirl.tsx')).Swirl }));

type CreationStep = 'choice' | 'create' | 'open';

interface WorkspaceCreationScreenProps {
  onWorkspaceCreated: (workspace: Workspace) => void;
  onClose: () => void;
}

export function WorkspaceCreationScreen({ onWorkspaceCreated, onClose }: WorkspaceCreationScreenProps) {
  const [step, setStep] = useState<CreationStep>('choice');
  const [isCreating, setCreating] = useState(false);
  const [error, setError] = useState<string>();

  async function onCreate(folder: string | Promise<string>, name?: string): Promise<void> {
    setCreating(true);
    setError(undefined);
    try {
      // The folder is awaited inside the `try`, so a promise that rejects, for example because the
      // folder already exists, is shown like a failed creation. Nothing is created in that case.
      onWorkspaceCreated(await window.appBridge.createWorkspace(await folder, name));
    } catch (failure) {
      console.error('Failed to create a workspace:', failure);
      setError(explainFailure(failure));
    } finally {
      // Runs after a failure too, so that the form can be used again.
      setCreating(false);
    }
  }

  function onBack(): void {
    // Going back unmounts the form and drops its input, but the error is kept here and would
    // otherwise appear in the next form.
    setError(undefined);
    setStep('choice');
  }

  const form = { isCreating, error, onCreate, onBack, onClearError: () => setError(undefined) };
  // The pattern has its own `Suspense` without a fallback, so the steps are usable while it loads.
  return (
    <StepOverlay title="ワークスペースを追加" isBusy={isCreating} onClose={onClose}>
      <Suspense>
        <Swirl />
      </Suspense>
      {step === 'choice' && <AddWorkspaceStep_Choice onChoose={setStep} />}
      {step === 'create' && <AddWorkspaceStep_CreateNew {...form} />}
      {step === 'open' && <AddWorkspaceStep_OpenFolder {...form} />}
    </StepOverlay>
  );
}

function AddWorkspaceStep_Choice({ onChoose }: { onChoose: (step: CreationStep) => void }) {
  return (
    <AddWorkspaceContainer title="ワークスペースを追加" description="アイデアとツールが出会う場所。">
      <div className="flex flex-col gap-2.5">
        <OptionButton
          isAccented
          icon={FolderPlus}
          name="新規作成"
          description="空のワークスペースから始める。"
          onClick={() => onChoose('create')}
        />
        <OptionButton
          icon={FolderOpen}
          name="フォルダを開く"
          description="既存のフォルダをワークスペースとして使用。"
          onClick={() => onChoose('open')}
        />
      </div>
    </AddWorkspaceContainer>
  );
}
