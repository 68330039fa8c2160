/*
 * Shows the first screen of the wizard, worded for a newcomer or for someone who updates an
 * existing setup. Only newcomers see the note about the setup guide, whose address is requested
 * from the main process after mounting.
 */
import { useEffect, useState } from 'react';
import { ContinueButton, OutsideLink, ProductIcon, StepFormLayout, useFocusWhenEnabled } from './primitives.tsx';

interface WelcomeStepProps {
  onContinue: () => void;
  isExistingUser?: boolean;
  isLoading?: boolean;
}

const NEWCOMER = {
  title: 'Tolvan Agents へようこそ',
  description: 'Belvaro専用AIエージェント。YouTube運営、チャンネルM&A、クリエイター管理を強力にサポートします。',
};
/**
 * Has the same keys as `NEWCOMER`, because one of the two objects is spread into the layout as its
 * props.
 */
const EXISTING_USER = { title: '設定を更新', description: 'API接続の更新やセットアップの変更ができます。' };

export function WelcomeStep({ onContinue, isExistingUser = false, isLoading = false }: WelcomeStepProps) {
  const button = useFocusWhenEnabled<HTMLButtonElement>(isLoading);
  return (
    <StepFormLayout
      icon={<ProductIcon />}
      {...(isExistingUser ? EXISTING_USER : NEWCOMER)}
      actions={
        <ContinueButton ref={button} loading={isLoading} loadingText="確認中..." onClick={onContinue}>
          {isExistingUser ? '次へ' : 'はじめる'}
        </ContinueButton>
      }
    >
      {!isExistingUser && <SetupGuideNote />}
    </StepFormLayout>
  );
}

/** Shows nothing if no documentation site is configured. */
function SetupGuideNote() {
  // Stays empty until the address arrives, and also if the request fails, so the note is absent
  // rather than showing a dead link.
  const [site, setSite] = useState('');
  useEffect(() => {
    window.appBridge.getDocsUrl().then(setSite, (error) => console.error('Failed to ask for the guide:', error));
  }, []);
  if (!site) return null;
  return (
    <p className="text-center text-xs text-muted-foreground">
      APIキーが必要です。取得方法は <OutsideLink href={site}>セットアップガイド</OutsideLink> をご覧ください。
    </p>
  );
}
