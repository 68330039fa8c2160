/*
 * Builds the playground entries that show the onboarding screens one by one and then the whole
 * wizard. An entry joins a component with its controls, its mock props and a list of named
 * variants, and the callbacks passed in only write to the log, apart from the browse handlers,
 * which also give back a path. The three credentials entries come from `credentialsEntry`, and the
 * wizard variants take their props from `wizardAt`. The list is built while the module loads, so
 * the constants it uses must stand above it, while the function declarations below it are hoisted
 * and can be used early.
 */
import type { ComponentProps, ReactNode } from 'react';
import type { ApiKeySubmitData } from '@/components/onboarding/api-key-form.ts';
import { APISetupStep } from '@/components/onboarding/api-setup-step.tsx';
import { CompletionStep } from '@/components/onboarding/completion-step.tsx';
import { CredentialsStep, type CredentialsStepProps } from '@/components/onboarding/credentials-step.tsx';
import { GitBashWarning } from '@/components/onboarding/git-bash-warning.tsx';
import { INITIAL_STATE, type OnboardingState } from '@/components/onboarding/onboarding-state.ts';
import { OnboardingWizard } from '@/components/onboarding/onboarding-wizard.tsx';
import { StepFrame } from '@/components/onboarding/primitives.tsx';
import type { ApiSetupMethod } from '@/components/onboarding/setup-methods.ts';
import type { UseOnboardingReturn } from '@/components/onboarding/use-onboarding.ts';
import { WelcomeStep } from '@/components/onboarding/welcome-step.tsx';
import { log, logs } from '../log.ts';
import { defineEntry, type EntryDefinition, select, text, toggle } from './define-entry.ts';

/**
 * The props of the step, but with an empty string in place of null for "nothing selected". The
 * select control uses the keys of an object as its values, and such a key can't be null.
 * `MethodChoice` turns the empty string back into null.
 */
type MethodChoiceProps = Omit<ComponentProps<typeof APISetupStep>, 'selectedMethod'> & {
  selectedMethod: ApiSetupMethod | '';
};

/**
 * Fields shared by the entries in this list. They are spread first, so a field written later in an
 * entry wins. `as const` keeps `layout` as the literal 'full'; without it the type would widen to
 * string.
 */
const STEP = { category: 'Onboarding', layout: 'full', wrapper: Frame } as const;
const MASK = '••••••••';
const STATUSES = { idle: 'Idle', validating: 'Validating', success: 'Success', error: 'Error' };
/**
 * The three credentials entries share this control. The Git Bash entry also has a variant with an
 * `errorMessage`, but offers no control for it.
 */
const errorMessage = text('', 'Error message to display', 'Error message');

/**
 * Stands in for callbacks whose arguments don't matter. It ignores what it is given and logs a
 * fixed line. Being async, it also fits callbacks that must return a promise, and a caller that
 * awaits it goes on without a real delay.
 */
const noopHandler = async () => log('Action triggered');
/**
 * The order in the object matters: `apiKey` comes after the spread, so the mask replaces the key
 * that was typed. With the two swapped, the typed key would land in the log. The other submitted
 * fields are logged as entered. The mask has a fixed length, so it doesn't show how long the key
 * was.
 */
const submitKey = async (data: ApiKeySubmitData) => log('Submitted:', { ...data, apiKey: MASK });
/**
 * Takes no parameter, so the code that the form passes is dropped and just the mask is logged.
 * TypeScript accepts a function with fewer parameters than the callback type has.
 */
const submitCode = async () => log('Auth code:', MASK);

/**
 * Makes a handler that acts like a file dialog in which the user picked a file: it logs the given
 * line and resolves to a fixed path. `String.raw` keeps the backslashes. In a normal string
 * literal, the `\b` in `\bin` and `\bash.exe` would become a backspace character.
 */
const browse = (line: string) => async () => {
  log(line);
  return String.raw`C:\Program Files\Git\bin\bash.exe`;
};

/**
 * This variant and the next one are shared by the three credentials entries. `as const` keeps the
 * status a literal type, because an object declared outside an entry would otherwise have a status
 * of type string, which doesn't fit a union of status names.
 */
const validating = { name: 'Validating', props: { status: 'validating' } } as const;
const succeeded = { name: 'Success', props: { status: 'success' } } as const;
/**
 * Sets the status and the message together, so that an error variant can't have one without the
 * other. For example, `failed('Invalid API key. Please check and try again.')` gives a variant
 * named "Error" with status 'error' and that text.
 */
const failed = (message: string) => ({ name: 'Error', props: { status: 'error', errorMessage: message } }) as const;

export const onboardingComponents = [
  defineEntry({
    ...STEP,
    id: 'welcome-step',
    name: 'WelcomeStep',
    description: 'Initial welcome screen with feature overview',
    component: WelcomeStep,
    props: {
      isExistingUser: toggle(false, 'Show update settings message instead of welcome'),
      isLoading: toggle(false, 'Show loading state on continue button'),
    },
    mockData: () => ({ onContinue: noopHandler }),
    variants: [
      { name: 'New User', props: { isExistingUser: false } },
      { name: 'Existing User', props: { isExistingUser: true } },
      { name: 'Loading', props: { isLoading: true } },
    ],
  }),
  defineEntry({
    ...STEP,
    id: 'api-setup-step',
    name: 'APISetupStep',
    description: 'Choose payment method for AI usage with provider segmented control',
    component: MethodChoice,
    props: {
      selectedMethod: select('', 'Currently selected API setup method', {
        '': 'None',
        claude_oauth: 'Claude OAuth',
        anthropic_api_key: 'Anthropic API Key',
        chatgpt_oauth: 'ChatGPT OAuth',
        openai_api_key: 'OpenAI API Key',
        copilot_oauth: 'Copilot OAuth',
      }),
      initialSegment: select('anthropic', 'Initial provider segment to show', {
        anthropic: 'Anthropic',
        openai: 'OpenAI',
        copilot: 'GitHub Copilot',
      }),
    },
    // `onSelect` logs the chosen method but feeds nothing back into `selectedMethod`. That prop
    // comes from the control or from the variant.
    mockData: () => ({ onSelect: logs('Selected method:'), onContinue: noopHandler, onBack: noopHandler }),
    variants: [
      { name: 'Anthropic Segment', props: { initialSegment: 'anthropic' } },
      { name: 'Anthropic - Claude OAuth Selected', props: { selectedMethod: 'claude_oauth' } },
      { name: 'Anthropic - API Key Selected', props: { selectedMethod: 'anthropic_api_key' } },
      { name: 'OpenAI Segment', props: { initialSegment: 'openai' } },
      { name: 'OpenAI - ChatGPT OAuth Selected', props: { initialSegment: 'openai', selectedMethod: 'chatgpt_oauth' } },
      { name: 'OpenAI - API Key Selected', props: { initialSegment: 'openai', selectedMethod: 'openai_api_key' } },
      { name: 'GitHub Copilot Segment', props: { initialSegment: 'copilot' } },
      {
        name: 'GitHub Copilot - OAuth Selected',
        props: { initialSegment: 'copilot', selectedMethod: 'copilot_oauth' },
      },
    ],
  }),
  credentialsEntry('anthropic_api_key', {
    id: 'credentials-step-api-key',
    name: 'Credentials - API Key',
    description: 'API key + optional Base URL and Model for compatible APIs',
    props: { status: select('idle', 'Credential validation status', STATUSES), errorMessage },
    variants: [
      { name: 'Idle', props: {} },
      validating,
      succeeded,
      failed('Invalid API key. Please check and try again.'),
    ],
  }),
  credentialsEntry('claude_oauth', {
    id: 'credentials-step-oauth',
    name: 'Credentials - OAuth',
    description: 'Claude Max/Pro OAuth authentication flow',
    props: {
      status: select('idle', 'OAuth status', STATUSES),
      isWaitingForCode: toggle(false, 'Show auth code entry form'),
      errorMessage,
    },
    variants: [
      { name: 'Idle', props: {} },
      { name: 'Not Set Up', props: { signInWay: 'none' } },
      { name: 'Waiting for Code', props: { isWaitingForCode: true } },
      { name: 'Waiting for Code - Validating', props: { isWaitingForCode: true, status: 'validating' } },
      {
        name: 'Waiting for Code - Error',
        props: { isWaitingForCode: true, status: 'error', errorMessage: 'Invalid authorization code.' },
      },
      validating,
      succeeded,
      failed('Authentication failed. Please try again.'),
    ],
  }),
  credentialsEntry('copilot_oauth', {
    id: 'credentials-step-copilot',
    name: 'Credentials - Copilot',
    description: 'GitHub Copilot OAuth device flow authentication',
    props: { status: select('idle', 'OAuth status', STATUSES), errorMessage },
    variants: [
      { name: 'Initial', props: {} },
      { name: 'Through the Runtime', props: { signInWay: 'runtime' } },
      {
        name: 'Device Code Shown',
        props: {
          status: 'validating',
          copilotDeviceCode: { userCode: 'ABCD-1234', verificationUri: 'https://example.com/login/device' },
        },
      },
      validating,
      succeeded,
      failed('Authorization failed. Please try again.'),
    ],
  }),
  defineEntry({
    ...STEP,
    id: 'completion-step',
    name: 'CompletionStep',
    description: 'Success screen after completing onboarding',
    component: CompletionStep,
    props: { status: select('complete', 'Completion status', { saving: 'Saving', complete: 'Complete' }) },
    mockData: () => ({ onFinish: noopHandler }),
    variants: [
      { name: 'Saving', props: { status: 'saving' } },
      { name: 'Complete', props: { status: 'complete' } },
    ],
  }),
  defineEntry({
    ...STEP,
    id: 'git-bash-warning',
    name: 'GitBashWarning',
    description: 'Warning screen when Git Bash is not found on Windows',
    component: GitBashWarning,
    props: { isRechecking: toggle(false, 'Show loading state on re-check button') },
    // `onBrowse` resolves to a path, and the last two variants depend on this: their descriptions
    // tell the user to browse first, because no prop here supplies a path. For the same reason
    // "With Suggested Path" has the same empty props as "Not Found".
    mockData: () => ({
      onBrowse: browse('Browse clicked'),
      onUsePath: logs('Use path:'),
      onRecheck: noopHandler,
      onBack: noopHandler,
      onClearError: noopHandler,
    }),
    variants: [
      { name: 'Not Found', props: {} },
      { name: 'Rechecking', props: { isRechecking: true } },
      { name: 'With Suggested Path', description: 'The path shows in its field: browse for it first', props: {} },
      {
        name: 'With Error',
        description: 'The error stands under the path: browse for one first',
        props: { errorMessage: 'File does not exist at the specified path' },
      },
    ],
  }),
  defineEntry({
    ...STEP,
    id: 'onboarding-wizard',
    name: 'OnboardingWizard',
    description: 'Full-screen onboarding flow container with all steps',
    component: OnboardingWizard,
    // The state lies one level down, inside `onboarding`, so the variants replace that whole
    // object through `wizardAt` instead of setting single fields as props.
    mockData: () => wizardAt({}),
    variants: [
      { name: 'Welcome (New User)', props: wizardAt({}) },
      { name: 'Welcome (Existing User)', props: wizardAt({ isExistingUser: true }) },
      { name: 'Git Bash Warning', props: wizardAt({ step: 'git-bash' }) },
      { name: 'Git Bash Warning (Rechecking)', props: wizardAt({ step: 'git-bash', isRecheckingGitBash: true }) },
      { name: 'API Setup', props: wizardAt({ step: 'api-setup' }) },
      { name: 'API Setup (Selected)', props: wizardAt({ step: 'api-setup', apiSetupMethod: 'claude_oauth' }) },
      { name: 'Credentials - API Key', props: wizardAt({ step: 'credentials', apiSetupMethod: 'anthropic_api_key' }) },
      { name: 'Credentials - OAuth', props: wizardAt({ step: 'credentials', apiSetupMethod: 'claude_oauth' }) },
      { name: 'Complete - Done', props: wizardAt({ step: 'complete' }) },
    ],
  }),
];

/**
 * Builds an entry for `CredentialsStep` with a fixed setup method. The method goes into the mock
 * props and has no control, so a new method needs its own call. The caller supplies the id, texts,
 * controls and variants.
 */
function credentialsEntry(
  apiSetupMethod: ApiSetupMethod,
  entry: Omit<EntryDefinition<CredentialsStepProps>, 'category' | 'component'>,
) {
  // The spreads run from general to specific: `entry` may replace the layout or wrapper from
  // `STEP`, while `component` and `mockData` come last and replace whatever `entry` holds under
  // those names.
  return defineEntry({
    ...STEP,
    ...entry,
    component: CredentialsStep,
    mockData: () => ({
      apiSetupMethod,
      onSubmit: submitKey,
      onSubmitAuthCode: submitCode,
      onStartOAuth: noopHandler,
      onCancelOAuth: noopHandler,
      onBack: noopHandler,
    }),
  });
}

/** Returns properties for the onboarding that keep it in the given state. The functions among them only log their calls. */
function wizardAt(state: Partial<OnboardingState>): { onboarding: UseOnboardingReturn } {
  // Later spreads win, so the given state overrides the defaults. `wizardAt({ step: 'git-bash',
  // isRecheckingGitBash: true })` changes these two fields and keeps the rest of `INITIAL_STATE`.
  // `isCheckingGitBash` is set to false because the handlers here only log, so nothing would end a
  // check that the state shows as running.
  return {
    onboarding: {
      state: { ...INITIAL_STATE, isCheckingGitBash: false, ...state },
      editing: undefined,
      handleContinue: noopHandler,
      handleBack: noopHandler,
      handleSelectApiSetupMethod: logs('Selected method:'),
      handleSubmitCredential: submitKey,
      handleStartOAuth: noopHandler,
      handleSubmitAuthCode: submitCode,
      handleCancelOAuth: noopHandler,
      handleBrowseGitBash: browse('Browse Git Bash clicked'),
      handleUseGitBashPath: async (path) => log('Use Git Bash path:', path),
      handleRecheckGitBash: noopHandler,
      handleClearError: noopHandler,
    },
  };
}

/**
 * Adapts the control's values to the step: an empty string is falsy and becomes null, while a
 * value such as 'claude_oauth' passes unchanged.
 */
function MethodChoice({ selectedMethod, ...props }: MethodChoiceProps) {
  // The step reads `initialSegment` only when it is created, so the key makes React create a new step for each value.
  return <APISetupStep key={props.initialSegment} {...props} selectedMethod={selectedMethod || null} />;
}

/**
 * Must stay a function declaration. `STEP` reads it while the module loads, before this line is
 * reached, and a `const` would not be initialized by then.
 */
function Frame({ children }: { children: ReactNode }) {
  return <StepFrame className="size-full">{children}</StepFrame>;
}
