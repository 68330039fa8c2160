import { ArrowLeft } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import {
  ContinueButton,
  type ContinueButtonProps,
  StepError,
  StepFormLayout,
  useFocusWhenEnabled,
} from '@/components/onboarding/primitives.tsx';
import { useAskBefore } from '@/components/onboarding/typed-text.ts';
import { SettingsField } from '@/components/settings/settings-field.tsx';
import { Button } from '@/components/ui/button.tsx';
import { Input } from '@/components/ui/input.tsx';
import { reportFailure } from '@/lib/failure.ts';

// The parts that the two forms for adding a workspace share. One creates a new folder, and the other opens an existing
// one.

export interface AddWorkspaceStepProps {
  onBack: () => void;
  /** `folder` can be a promise. Leave out `name` if the folder is already a workspace and keeps its name. */
  onCreate: (folder: string | Promise<string>, name?: string) => void;
  isCreating: boolean;
  /** Why the last attempt to create a workspace has failed. */
  error?: string;
  onClearError: () => void;
}

export function AddWorkspaceContainer(props: Omit<ComponentProps<typeof StepFormLayout>, 'className'>) {
  return <StepFormLayout className="relative rounded-[20px] bg-background p-8 shadow-strong" {...props} />;
}

interface WorkspaceFormProps extends Omit<AddWorkspaceStepProps, 'onCreate'> {
  title: string;
  description: string;
  button: ContinueButtonProps;
  onSubmit: () => void;
  children: ReactNode;
}

export function WorkspaceForm(props: WorkspaceFormProps) {
  const { title, description, button, isCreating, error, onClearError, onBack, onSubmit, children } = props;
  const askBefore = useAskBefore();
  const back = (
    <Button
      variant="ghost"
      size="sm"
      disabled={isCreating}
      className="-mt-3 -mb-4 -ml-3 gap-1 self-start text-muted-foreground"
      onClick={() => askBefore(onBack)}
    >
      <ArrowLeft className="size-3.5" />
      戻る
    </Button>
  );
  return (
    <AddWorkspaceContainer icon={back} title={title} description={description}>
      <form
        onChange={onClearError}
        onSubmit={(event) => {
          event.preventDefault();
          onSubmit();
        }}
      >
        <fieldset disabled={isCreating} className="flex min-w-0 flex-col gap-5">
          {children}
          {error && (
            <StepError>
              <p className="font-medium">ワークスペースを作成できませんでした</p>
              {error}
            </StepError>
          )}
          <ContinueButton type="submit" loading={isCreating} className="max-w-none flex-none" {...button} />
        </fieldset>
      </form>
    </AddWorkspaceContainer>
  );
}

interface NameFieldProps {
  value: string;
  onChange: (name: string) => void;
  isCreating: boolean;
  error?: string;
}

export function NameField({ value, onChange, isCreating, error }: NameFieldProps) {
  const field = useFocusWhenEnabled<HTMLInputElement>(isCreating);
  return (
    <SettingsField label="ワークスペース名" error={error}>
      {(control) => (
        <Input
          {...control}
          ref={field}
          autoComplete="off"
          placeholder="マイワークスペース"
          value={value}
          onChange={(event) => onChange(event.target.value)}
        />
      )}
    </SettingsField>
  );
}

export function BrowseButton({ onChoose }: { onChoose: (folder: string) => void }) {
  async function browse(): Promise<void> {
    try {
      const folder = await window.appBridge.openFolderDialog();
      if (folder) onChoose(folder);
    } catch (error) {
      reportFailure('フォルダを選択できませんでした', error);
    }
  }
  return (
    <Button type="button" variant="secondary" size="sm" onClick={browse}>
      参照
    </Button>
  );
}

/** Shows a path on one line. If it is too long, its beginning is cut off, because the end tells folders apart. */
export function FolderPath({ path }: { path: string }) {
  return (
    <span dir="rtl" title={path} className="block truncate text-left">
      <bdi dir="ltr">{path}</bdi>
    </span>
  );
}
