/*
 * Turns a state into a title, a description and a button, or into nothing when the state is
 * 'hidden'. The banner is one line without the description, so a reason only shows in the
 * 'inputAreaCover' variant.
 */
import { Button } from '@/components/ui/button.tsx';
import { t } from '@/i18n/index.ts';

/**
 * The states come from the keys of TEXTS, so a new entry there is also a new state.
 */
export type BannerState = 'hidden' | keyof typeof TEXTS;

/**
 * The order matters: title, description, then the button's text.
 */
const TEXTS = {
  mcp_auth: ['connectionRequired', 'connectToContinue', 'connect'],
  api_auth: ['apiCredentialsRequired', 'credentialsToContinue', 'addCredentials'],
  error: ['somethingWentWrong', 'retryMessage', 'retry'],
} as const;

interface SetupAuthBannerProps {
  state: BannerState;
  /** Replaces the usual description. */
  reason?: string;
  /**
   * Called without the click event.
   */
  onAction(): void;
  variant?: 'banner' | 'inputAreaCover';
}

/** Tells the user that sources need a sign-in. It is shown across a panel, or instead of the composer. */
export function SetupAuthBanner({ state, reason, onAction, variant = 'banner' }: SetupAuthBannerProps) {
  // TEXTS has no entry for 'hidden', so this must come before the lookup.
  if (state === 'hidden') return null;
  const [title, description, action] = TEXTS[state].map((key) => t((texts) => texts.setupAuth[key]));
  const button = (
    <Button size="sm" className="shrink-0 rounded-[8px] text-xs" onClick={() => onAction()}>
      {action}
    </Button>
  );
  return variant === 'banner' ? (
    <div className="flex h-[48px] w-full shrink-0 items-center justify-between gap-3 border-b px-4 select-none">
      <span className="truncate text-sm font-medium">{title}</span>
      {button}
    </div>
  ) : (
    <div className="flex flex-col items-center rounded-[12px] border bg-background p-6 text-center">
      <h3 className="text-sm font-semibold">{title}</h3>
      <p className="mt-2 mb-4 text-xs text-muted-foreground">{reason || description}</p>
      {button}
    </div>
  );
}
