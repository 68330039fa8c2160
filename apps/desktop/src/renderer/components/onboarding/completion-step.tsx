import { Spinner } from '@zorva-agent/ui/ui/spinner.tsx';
import { ContinueButton, ProductIcon, StepFormLayout, StepIcon } from './primitives.tsx';

export function CompletionStep({ status, onFinish }: { status: 'saving' | 'complete'; onFinish: () => void }) {
  if (status === 'saving') {
    const icon = (
      <StepIcon>
        <Spinner className="text-2xl" />
      </StepIcon>
    );
    return <StepFormLayout icon={icon} title="セットアップ中..." description="設定を保存しています..." />;
  }
  return (
    <StepFormLayout
      icon={<ProductIcon />}
      title="準備完了！"
      description="チャットを始めて作業に取り掛かりましょう。"
      actions={
        <ContinueButton autoFocus onClick={onFinish}>
          はじめる
        </ContinueButton>
      }
    />
  );
}
