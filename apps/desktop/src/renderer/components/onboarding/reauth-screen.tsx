import { explainFailure } from '@zorva-agent/core/utils';
import { CircleAlert, RefreshCw } from 'lucide-react';
import { useState } from 'react';
import { Button } from '@/components/ui/button.tsx';
import { ContinueButton, StepError, StepFormLayout, StepFrame, StepIcon } from './primitives.tsx';

interface ReauthScreenProps {
  /** When it succeeds, the caller takes the screen away. */
  onLogin: () => Promise<void>;
  onReset: () => void;
}

/** For a user whose conversations and settings exist, but whose sign-in has run out. */
export function ReauthScreen({ onLogin, onReset }: ReauthScreenProps) {
  const [isLoading, setLoading] = useState(false);
  const [error, setError] = useState<string | null>(null);

  async function logIn(): Promise<void> {
    setLoading(true);
    setError(null);
    try {
      await onLogin();
    } catch (failure) {
      setError(explainFailure(failure, 'ログインに失敗しました'));
      setLoading(false);
    }
  }

  return (
    <StepFrame>
      <StepFormLayout
        icon={
          <StepIcon className="rounded-full bg-info/10 text-info">
            <CircleAlert />
          </StepIcon>
        }
        title="セッションの有効期限切れ"
        description={
          <>
            セッションの有効期限が切れました。
            <br />
            Tolvan Agentsを引き続き利用するには再度ログインしてください。
            <span className="mt-2 block text-xs">会話と設定は保存されています。</span>
          </>
        }
        actions={
          <div className="flex w-full max-w-[320px] flex-col gap-2">
            <ContinueButton className="flex-none" loading={isLoading} loadingText="ログイン中..." onClick={logIn}>
              <RefreshCw />
              ログイン
            </ContinueButton>
            <Button variant="ghost" size="sm" className="text-muted-foreground" disabled={isLoading} onClick={onReset}>
              アプリをリセットして最初からやり直す...
            </Button>
          </div>
        }
      >
        {error && <StepError>{error}</StepError>}
      </StepFormLayout>
    </StepFrame>
  );
}
