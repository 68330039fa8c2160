/*
 * Shows the form that creates a workspace in a new folder, either in the default location or in a
 * chosen one. While the user types, a delayed check looks for a problem with the target, which
 * appears at the name field and disables the button. Submitting runs the check again and hands the
 * parent a promise for the path. The parent owns the busy state and the creation error.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { type ReactNode, useEffect, useState } from 'react';
import { ChoiceMark } from '@/components/onboarding/option-button.tsx';
import { type AddWorkspaceStepProps, BrowseButton, FolderPath, NameField, WorkspaceForm } from './workspace-form.tsx';
import { findWorkspaceTarget } from './workspace-target.ts';

const CHECK_DELAY_MS = 300;

export function AddWorkspaceStep_CreateNew({ onCreate, ...form }: AddWorkspaceStepProps) {
  const [typedName, setName] = useState('');
  const [isCustom, setCustom] = useState(false);
  const [chosenFolder, setChosenFolder] = useState<string>();
  const name = typedName.trim();
  // An undefined parent stands for the default location. The chosen folder stays in the state, so
  // it is still there when the user switches back to it.
  const parent = isCustom ? chosenFolder : undefined;
  // Without the second condition, a missing custom folder would count as the default location.
  const isFilledIn = name !== '' && (!isCustom || parent !== undefined);
  const problem = useTargetProblem(isFilledIn ? name : '', parent);

  function choose(folder: string): void {
    // The folder dialog fires no change event in the form, so the old error must be cleared here.
    form.onClearError();
    setChosenFolder(folder);
  }

  // Checks the folder again, because the last check may be older than the typed name. An existing folder must not be
  // used.
  async function findFreeFolder(): Promise<string> {
    const target = await findWorkspaceTarget(name, parent);
    // The parent awaits this promise, so the error thrown here becomes its `error`.
    if (target.problem) throw new Error(target.problem);
    return target.path;
  }

  // An error with the same text as the problem at the name field is hidden, so that it does not
  // appear twice.
  return (
    <WorkspaceForm
      {...form}
      error={form.error === problem ? undefined : form.error}
      title="ワークスペースを作成"
      description="名前を入力し、保存場所を選んでください。"
      button={{ children: '作成', loadingText: '作成中...', disabled: !isFilledIn || problem !== undefined }}
      onSubmit={() => onCreate(findFreeFolder(), name)}
    >
      <NameField value={typedName} error={problem} isCreating={form.isCreating} onChange={setName} />
      <div role="radiogroup" aria-label="保存場所" className="flex flex-col gap-2">
        <span className="text-sm font-medium">保存場所</span>
        <AddWorkspace_RadioOption
          title="デフォルトの場所"
          subtitle=".zorva-agentフォルダ内"
          checked={!isCustom}
          onChange={() => setCustom(false)}
        />
        <AddWorkspace_RadioOption
          title="場所を選択"
          subtitle={chosenFolder ? <FolderPath path={chosenFolder} /> : 'ワークスペースの保存先を選んでください。'}
          checked={isCustom}
          onChange={() => setCustom(true)}
          action={isCustom && <BrowseButton onChoose={choose} />}
        />
      </div>
    </WorkspaceForm>
  );
}

/**
 * Checks the folder when the user pauses typing. Returns a problem only if it was found for the current name and place.
 */
function useTargetProblem(name: string, parent: string | undefined): string | undefined {
  const [checked, setChecked] = useState<{ name: string; parent?: string; problem?: string }>();
  useEffect(() => {
    if (!name) return;
    let isCurrent = true;
    const timer = setTimeout(() => {
      // A failed check is only logged and does not block the button, because submitting checks
      // again.
      findWorkspaceTarget(name, parent).then(
        ({ problem }) => isCurrent && setChecked({ name, parent, problem }),
        (error: unknown) => console.error('Failed to validate workspace slug:', error),
      );
    }, CHECK_DELAY_MS);
    return () => {
      // Clearing the timer stops a check that has not started. The flag discards the answer of one
      // that is already running.
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [name, parent]);
  // If "demo" had a problem and the user types "demo2", the stored name no longer matches, and the
  // message disappears at once instead of after the next check.
  return checked?.name === name && checked.parent === parent ? checked.problem : undefined;
}

interface LocationOptionProps {
  title: string;
  subtitle: ReactNode;
  checked: boolean;
  onChange: () => void;
  action?: ReactNode;
}

function AddWorkspace_RadioOption({ title, subtitle, checked, onChange, action }: LocationOptionProps) {
  // `action` is outside the label, so that a click on it does not also select the option.
  return (
    <div
      className={cn(
        'flex items-center rounded-xl border pr-3 ring-ring transition-colors has-disabled:opacity-50 has-[input:focus-visible]:ring-1',
        checked ? 'border-accent' : 'hover:border-foreground/20',
      )}
    >
      <label className="relative flex min-w-0 flex-1 items-center gap-3 p-3">
        <input type="radio" name="location" className="sr-only" checked={checked} onChange={onChange} />
        <ChoiceMark isChosen={checked} />
        <span className="min-w-0 flex-1">
          <span className="block text-sm font-medium">{title}</span>
          <span className="block truncate text-xs text-muted-foreground">{subtitle}</span>
        </span>
      </label>
      {action}
    </div>
  );
}
