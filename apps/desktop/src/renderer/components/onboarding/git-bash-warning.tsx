import { Download, FolderOpen, RefreshCw } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { Button } from '@/components/ui/button.tsx';
import { Input } from '@/components/ui/input.tsx';
import { handleOpenUrl } from '@/hooks/useLinkInterceptor.ts';
import { BackButton, StepError, StepFormLayout } from './primitives.tsx';
import { OUTSIDE_PAGES } from './setup-methods.ts';

interface GitBashWarningProps {
  onBrowse: () => Promise<string | null>;
  onUsePath: (path: string) => void;
  onRecheck: () => void;
  onBack: () => void;
  isRechecking?: boolean;
  errorMessage?: string;
  onClearError?: () => void;
}

export function GitBashWarning(props: GitBashWarningProps) {
  const { onBrowse, onUsePath, onRecheck, onBack, isRechecking, errorMessage, onClearError } = props;
  // Null until the user has chosen a file.
  const [path, setPath] = useState<string | null>(null);
  return (
    <StepFormLayout
      title="Git Bash Required"
      description="Tolvan Agents needs Git Bash to run shell commands on Windows. It was not found on your system."
      actions={<BackButton className="max-w-[200px]" onClick={onBack} />}
    >
      <Way
        heading="Install Git for Windows"
        text="The easiest way to get Git Bash. It's free and includes everything you need."
      >
        <Button size="sm" onClick={() => handleOpenUrl(OUTSIDE_PAGES.gitForWindows)}>
          <Download />
          Download Git for Windows
        </Button>
      </Way>
      <Way
        heading="Already have Git installed?"
        text="If Git is installed in a non-standard location, you can specify the path to bash.exe."
      >
        {path === null ? (
          <div className="grid grid-cols-2 gap-2">
            <Button size="sm" variant="secondary" disabled={isRechecking} onClick={onRecheck}>
              <RefreshCw className={isRechecking ? 'animate-spin' : undefined} />
              {isRechecking ? 'Checking...' : 'Re-check'}
            </Button>
            <Button size="sm" variant="secondary" onClick={async () => setPath((await onBrowse()) || null)}>
              <FolderOpen />
              Browse...
            </Button>
          </div>
        ) : (
          <>
            <Input
              aria-label="bash.exe のパス"
              placeholder="C:\Program Files\Git\bin\bash.exe"
              value={path}
              onChange={(event) => {
                setPath(event.target.value);
                onClearError?.();
              }}
            />
            <Button size="sm" disabled={!path.trim()} onClick={() => onUsePath(path.trim())}>
              Use this path
            </Button>
            {errorMessage && <StepError className="text-xs">{errorMessage}</StepError>}
          </>
        )}
      </Way>
    </StepFormLayout>
  );
}

function Way({ heading, text, children }: { heading: string; text: string; children: ReactNode }) {
  return (
    <div lang="en" className="flex flex-col gap-3 rounded-xl border bg-background p-4">
      <div>
        <h2 className="text-sm font-medium">{heading}</h2>
        <p className="mt-1 text-xs text-muted-foreground">{text}</p>
      </div>
      {children}
    </div>
  );
}
