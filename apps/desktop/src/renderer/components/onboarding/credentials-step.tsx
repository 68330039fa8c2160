import type { LlmConnection, SignInWay } from '@zorva-agent/core';
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { useCopy } from '@zorva-agent/ui/lib/use-copy.ts';
import { Check, ExternalLink } from 'lucide-react';
import { useEffect } from 'react';
import type { ApiKeySubmitData } from './api-key-form.ts';
import { API_KEY_FORM, ApiKeyInput } from './api-key-input.tsx';
import { AUTH_CODE_FORM, OAuthConnect } from './oauth-connect.tsx';
import type { CredentialStatus, DeviceCode } from './onboarding-state.ts';
import {
  BackButton,
  ContinueButton,
  OutsideLink,
  StepFormLayout,
  StepNote,
  useFocusWhenEnabled,
} from './primitives.tsx';
import {
  type ApiSetupMethod,
  findKeyMethod,
  type KeyScreen,
  SETUP_METHODS,
  type SignInScreen,
} from './setup-methods.ts';

export interface CredentialsStepProps {
  apiSetupMethod: ApiSetupMethod;
  status: CredentialStatus;
  errorMessage?: string;
  /** The stored connection that receives the credential. */
  connection?: LlmConnection;
  signInWay?: SignInWay;
  isWaitingForCode?: boolean;
  copilotDeviceCode?: DeviceCode;
  onSelectMethod?: (method: ApiSetupMethod) => void;
  onSubmit: (data: ApiKeySubmitData) => void;
  onStartOAuth?: () => void;
  onSubmitAuthCode?: (code: string) => void;
  onCancelOAuth?: () => void;
  onBack: () => void;
}

/**
 * The step in which the user enters a key or signs in. The user can always go back, even while the step waits for a
 * server or a browser.
 */
export function CredentialsStep(props: CredentialsStepProps) {
  const { screen } = SETUP_METHODS[props.apiSetupMethod];
  if (screen.kind === 'key') return <KeyEntry screen={screen} {...props} />;
  if (props.signInWay === 'none') return <SignInNotSetUp screen={screen} {...props} />;
  return props.isWaitingForCode ? <CodeEntry {...props} /> : <SignIn screen={screen} {...props} />;
}

function KeyEntry({
  screen,
  status,
  errorMessage,
  connection,
  onSubmit,
  onBack,
}: CredentialsStepProps & { screen: KeyScreen }) {
  return (
    <StepFormLayout
      title={screen.title}
      description={screen.description}
      actions={
        <>
          <BackButton onClick={onBack} />
          <ContinueButton type="submit" form={API_KEY_FORM} loading={status === 'validating'} loadingText="検証中..." />
        </>
      }
    >
      <StepNote className="px-2 py-2.5 text-xs">
        {screen.guidance} <OutsideLink href={screen.keysPage}>APIキー取得ページ</OutsideLink>
      </StepNote>
      <ApiKeyInput providerType={screen.provider} {...{ status, errorMessage, connection, onSubmit }} />
    </StepFormLayout>
  );
}

function CodeEntry({ status, errorMessage, onSubmitAuthCode, onCancelOAuth }: CredentialsStepProps) {
  return (
    <StepFormLayout
      title="認証コードを入力"
      description="ブラウザページからコードをコピーして、以下に貼り付けてください。"
      actions={
        <>
          <BackButton onClick={onCancelOAuth}>キャンセル</BackButton>
          <ContinueButton
            type="submit"
            form={AUTH_CODE_FORM}
            loading={status === 'validating'}
            loadingText="接続中..."
          />
        </>
      }
    >
      <OAuthConnect isWaitingForCode {...{ status, errorMessage, onSubmitAuthCode }} />
    </StepFormLayout>
  );
}

function SignInNotSetUp({
  screen,
  apiSetupMethod,
  onSelectMethod,
  onBack,
}: CredentialsStepProps & { screen: SignInScreen }) {
  const keyMethod = findKeyMethod(apiSetupMethod);
  return (
    <StepFormLayout
      title={screen.title}
      description={screen.description}
      actions={
        <>
          <BackButton onClick={onBack} />
          {keyMethod && <ContinueButton onClick={() => onSelectMethod?.(keyMethod)}>APIキーで接続</ContinueButton>}
        </>
      }
    >
      <StepNote>
        このサインインは、アプリの提供元が設定すると使えるようになります。それまでは、APIキーで接続できます。
      </StepNote>
    </StepFormLayout>
  );
}

function SignIn(props: CredentialsStepProps & { screen: SignInScreen }) {
  const { screen, status, errorMessage, signInWay, copilotDeviceCode, onStartOAuth, onBack } = props;
  const isWaiting = status === 'validating';
  const button = useFocusWhenEnabled<HTMLButtonElement>(isWaiting);
  return (
    <StepFormLayout
      title={screen.title}
      description={screen.description}
      actions={
        <>
          <BackButton onClick={onBack} />
          <ContinueButton
            ref={button}
            loading={isWaiting}
            loadingText={screen.waiting}
            onClick={() => onStartOAuth?.()}
          >
            <ExternalLink />
            {screen.button}
          </ContinueButton>
        </>
      }
      // The note is below the buttons, because it refers to one of them.
      footer={
        screen.note &&
        !copilotDeviceCode && (
          <StepNote className="text-xs">
            {screen.note}
            {signInWay === 'runtime' && screen.runtimeNote && <p className="mt-1">{screen.runtimeNote}</p>}
          </StepNote>
        )
      }
    >
      {copilotDeviceCode && <DeviceCodeBox {...copilotDeviceCode} />}
      <OAuthConnect status={status} errorMessage={errorMessage} />
      {status === 'success' && screen.success && (
        <StepNote className="bg-success/8 text-success-text">{screen.success}</StepNote>
      )}
    </StepFormLayout>
  );
}

function DeviceCodeBox({ userCode, verificationUri }: DeviceCode) {
  const { isCopied, copy } = useCopy();
  useEffect(() => void copy(userCode), [copy, userCode]);
  return (
    <StepNote className="flex flex-col items-center gap-2 py-5">
      <p>GitHubで以下のコードを入力して認証してください:</p>
      <button
        type="button"
        className="focus-ring rounded-lg bg-background py-2 pr-4 pl-5 font-mono text-2xl font-semibold tracking-[0.2em] text-foreground shadow-minimal"
        onClick={() => void copy(userCode)}
      >
        {userCode}
      </button>
      <p className={cn('flex items-center gap-1 text-xs text-success-text', !isCopied && 'invisible')}>
        <Check className="size-3" />
        クリップボードにコピーしました
      </p>
      <p className="text-xs">
        ブラウザで <span className="select-text">{verificationUri.replace(/^https?:\/\//, '')}</span> が開きます
      </p>
    </StepNote>
  );
}
