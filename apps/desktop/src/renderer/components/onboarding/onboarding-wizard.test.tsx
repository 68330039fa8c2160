/*
 * Runs the wizard and the sign-in screen against a fake `appBridge` whose calls are mocks. `show`
 * installs the bridge and renders the wizard, and each test then changes the answer of single
 * calls, acts through labels and button names, and checks both the screen and the arguments that
 * reached the bridge. Answers that must come late are held back with `holdBack`.
 */
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import type { LlmConnection } from '@zorva-agent/core';
import { StrictMode } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { refreshLlmConnections } from '@/atoms/connections.ts';
import { ModalProvider } from '@/context/modal.tsx';
import type { GitBashStatus, Outcome } from '../../../shared/records.ts';
import type { LlmConnectionWithStatus } from '../../../shared/types.ts';
import { OnboardingWizard } from './onboarding-wizard.tsx';
import { Onboarding } from './onboarding.tsx';
import { useOnboarding, type UseOnboardingOptions } from './use-onboarding.ts';

// Cases that the running application cannot produce: Windows, a failed save, and an answer at a certain moment.

afterEach(cleanup);

/**
 * The default model is deliberately second in the list, which makes a change of the order visible
 * in the tests.
 */
const GATEWAY: LlmConnection = {
  slug: 'gateway',
  name: 'Gateway',
  providerType: 'anthropic_compat',
  authType: 'api_key_with_endpoint',
  baseUrl: 'https://gateway.test',
  models: ['small', 'large'],
  defaultModel: 'large',
  createdAt: 1,
};

/**
 * Makes a new mock for each use, so that the calls of one bridge method are not counted for
 * another. The rest parameter lets the recorded calls be compared with arguments of any type.
 */
const outcome = () => vi.fn(async (..._: unknown[]): Promise<Outcome> => ({ success: true }));

/**
 * `useOnboarding` is a hook and needs a component to run in. The options come last and can replace
 * the empty `onComplete`.
 */
function Wizard(options: Partial<UseOnboardingOptions>) {
  return <OnboardingWizard onboarding={useOnboarding({ onComplete() {}, ...options })} />;
}

/**
 * Returns the bridge along with the render result. Answers that are changed afterwards only affect
 * calls that are still to come, whereas the Git Bash status is a parameter because it has to be
 * known before the first render.
 */
function show(
  options: Partial<UseOnboardingOptions>,
  gitBash: GitBashStatus = { platform: 'linux', found: true, path: null },
) {
  const bridge = {
    checkGitBash: vi.fn(async () => gitBash),
    // The spaces around the path are there for the Git Bash test, which expects 'C:\\bash.exe'
    // without them.
    browseForGitBash: async () => ' C:\\bash.exe ',
    setGitBashPath: outcome(),
    getSignInWays: async () => ({ anthropic: 'runtime', openai: 'runtime', copilot: 'runtime' }),
    getDocsUrl: async () => '',
    // Only the test of the lost credentials looks at this issue, as the text of an alert.
    getCredentialHealth: async () => ({ healthy: false, issues: [{ type: 'file_corrupted', message: '' }] }),
    listLlmConnections: vi.fn(async (): Promise<LlmConnection[]> => []),
    listLlmConnectionsWithStatus: vi.fn(async (): Promise<LlmConnectionWithStatus[]> => []),
    onLlmConnectionsChanged: () => () => {},
    testApiConnection: outcome(),
    testOpenAiConnection: outcome(),
    setupLlmConnection: outcome(),
    startChatGptOAuth: outcome(),
    cancelChatGptOAuth: outcome(),
    startClaudeOAuth: outcome(),
    exchangeClaudeCode: outcome(),
    hasClaudeOAuthState: vi.fn(async () => true),
    clearClaudeOAuthState: outcome(),
  };
  // Has to happen before the render, because components use the bridge from their effects.
  vi.stubGlobal('appBridge', bridge);
  // `StrictMode` runs the effects of a new component twice in development, so the exact call
  // counts in the tests also show that this does not start anything twice.
  return { bridge, ...render(<Wizard {...options} />, { wrapper: StrictMode }) };
}

/** Delays the next answer of the call until the returned function is called. */
function holdBack(call: ReturnType<typeof outcome>): () => Promise<void> {
  // A placeholder until the promise below is made. Its executor runs at once, so `answer` is
  // already the real resolver when the function is returned.
  let answer = (_: Outcome) => {};
  // Only one call is held back. Later ones get the usual success again.
  call.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)));
  // `act` lets React apply the updates that follow from the answer before the test goes on.
  return () => act(async () => answer({ success: true }));
}

/**
 * Waits for the button, so a press can directly follow a step that is still changing. A missing
 * button fails the test.
 */
const press = async (name: string) => fireEvent.click(await screen.findByRole('button', { name }));
const type = (label: string, value: string) => fireEvent.change(screen.getByLabelText(label), { target: { value } });
const alertText = async () => (await screen.findByRole('alert')).textContent;

function submitKey(): void {
  type('API Key', 'key');
  // The event is sent to the input and bubbles up to its form, so the test needs no submit button.
  fireEvent.submit(screen.getByLabelText('API Key'));
}

test.each([
  ['anthropic_compat', 'testApiConnection'],
  ['openai_compat', 'testOpenAiConnection'],
] as const)(
  'a new key of an %s connection is tested at the address where it will be used',
  async (providerType, tester) => {
    const { bridge } = show({ connection: { ...GATEWAY, providerType } });
    submitKey();
    await screen.findByText('準備完了！');
    // The default model has moved to the front: ['small', 'large'] with the default 'large'
    // becomes ['large', 'small'].
    const models = ['large', 'small'];
    expect(bridge[tester]).toHaveBeenCalledWith('key', GATEWAY.baseUrl, models);
    // Comparing the whole list of calls also proves that there was exactly one save.
    expect(bridge.setupLlmConnection.mock.calls).toEqual([
      [{ slug: 'gateway', credential: 'key', baseUrl: GATEWAY.baseUrl, defaultModel: 'large', models }],
    ]);
  },
);

// In the first case the user replaces the address in the form. In the second the form has none,
// while the stored connection does. Both must save `baseUrl: null`, because leaving the key out
// would not show that the address is to be removed.
test.each([
  ['that the form shows', GATEWAY],
  ['that the connection has got since the form was opened', { ...GATEWAY, baseUrl: undefined }],
])("a key for the provider itself removes the gateway's address %s", async (_, connection) => {
  const { bridge } = show({ connection });
  // The stored connection has the gateway's address in both cases, whatever the form was opened
  // with.
  bridge.listLlmConnections.mockResolvedValue([GATEWAY]);
  if (connection.baseUrl) type('Base URL', 'https://api.anthropic.com');
  submitKey();
  await screen.findByText('準備完了！');
  expect(bridge.setupLlmConnection.mock.calls).toEqual([[{ slug: 'gateway', credential: 'key', baseUrl: null }]]);
});

test('a failed save is shown with the form, which can be sent again', async () => {
  const { bridge } = show({ connection: GATEWAY });
  // Refuses the first save only, so that the second submit of the same form reaches the last step.
  bridge.setupLlmConnection.mockResolvedValueOnce({ success: false, error: 'The disk is full' });
  submitKey();
  expect(await alertText()).toBe('The disk is full');
  submitKey();
  await screen.findByText('準備完了！');
});

test('a test that passes after the user has gone back saves nothing', async () => {
  const onDismiss = vi.fn();
  const { bridge } = show({ connection: GATEWAY, onDismiss });
  // Must be set before the key is submitted, since it applies to the next call. The test call is
  // then still open when the user goes back.
  const pass = holdBack(bridge.testApiConnection);
  submitKey();
  await press('戻る');
  await pass();
  expect(onDismiss).toHaveBeenCalledOnce();
  expect(bridge.testApiConnection).toHaveBeenCalledOnce();
  // The key has passed its test by now, so a save at this point could only come from the abandoned
  // attempt.
  expect(bridge.setupLlmConnection).not.toHaveBeenCalled();
});

test('a subscription signs in again at once, and closing the wizard cancels that', async () => {
  const { bridge, unmount } = show({ connection: { ...GATEWAY, providerType: 'openai', authType: 'oauth' } });
  const finish = holdBack(bridge.startChatGptOAuth);
  // No button is pressed: opening an OAuth connection starts the sign-in with its slug.
  await waitFor(() => expect(bridge.startChatGptOAuth.mock.calls).toEqual([['gateway']]));
  // The wizard closes before the sign-in is answered. The late success must then cancel once and
  // save nothing.
  unmount();
  await finish();
  expect(bridge.cancelChatGptOAuth).toHaveBeenCalledOnce();
  expect(bridge.setupLlmConnection).not.toHaveBeenCalled();
});

test('a refused code can be pasted again, unless the refusal has ended the sign-in', async () => {
  const { bridge } = show({ connection: { ...GATEWAY, providerType: 'anthropic', authType: 'oauth' } });
  // Waits for the code field, sends a code that the bridge refuses, and checks that the reason is
  // shown.
  const refuse = async (error: string) => {
    bridge.exchangeClaudeCode.mockResolvedValueOnce({ success: false, error });
    fireEvent.change(await screen.findByLabelText('Authorization Code'), { target: { value: 'code' } });
    fireEvent.submit(screen.getByLabelText('Authorization Code'));
    expect(await screen.findByText(error)).toBeTruthy();
  };
  // `hasClaudeOAuthState` answers true by default, so the field remains and the next refusal can
  // use it.
  await refuse('Cut off');
  // The sign-in is gone after this refusal, so the user has to press the button to get a new
  // field.
  bridge.hasClaudeOAuthState.mockResolvedValueOnce(false);
  await refuse('Too late');
  await press('Claudeでサインイン');
  await screen.findByLabelText('Authorization Code');
  // One start came from opening the connection and the other from the button.
  expect(bridge.startClaudeOAuth).toHaveBeenCalledTimes(2);
  // If the state cannot be found out, the sign-in counts as ended and the button returns.
  bridge.hasClaudeOAuthState.mockRejectedValueOnce(new Error('No answer'));
  await refuse('Not known');
  await screen.findByRole('button', { name: 'Claudeでサインイン' });
});

test('a sign-in that is repeated after a failed save creates only one connection', async () => {
  const { bridge } = show({ initialStep: 'api-setup' });
  // The sign-in itself succeeds, and only the save after it fails.
  bridge.setupLlmConnection.mockResolvedValueOnce({ success: false, error: 'No models' });
  fireEvent.mouseDown(screen.getByRole('tab', { name: /Codex/ }));
  fireEvent.click(await screen.findByText('Codex · ChatGPT Plus/Pro'));
  await press('次へ');
  await press('ChatGPTでサインイン');
  expect(await alertText()).toBe('No models');
  // The list now holds a connection with the slug of the first attempt. The second attempt must
  // use 'codex' again instead of choosing a new slug.
  bridge.listLlmConnections.mockResolvedValue([{ ...GATEWAY, slug: 'codex' }]);
  await press('ChatGPTでサインイン');
  await screen.findByText('準備完了！');
  expect(bridge.setupLlmConnection.mock.calls).toEqual([[{ slug: 'codex' }], [{ slug: 'codex' }]]);
});

test.each(['path', 're-check'])('without Git Bash, the wizard continues on Windows only after a %s', async (way) => {
  const { bridge } = show({}, { platform: 'win32', found: false, path: null });
  await press('はじめる');
  // The check still finds nothing, so the wizard has to stay on this step. The next line waits for
  // the button's usual label.
  await press('Re-check');
  await screen.findByText('Re-check');
  if (way === 'path') {
    // A refusal without a reason of its own has to show 'Invalid path'. The second use of a path
    // gets the default success.
    bridge.setGitBashPath.mockResolvedValueOnce({ success: false });
    await press('Browse...');
    await press('Use this path');
    expect([await alertText(), bridge.setGitBashPath.mock.lastCall]).toEqual(['Invalid path', ['C:\\bash.exe']]);
    type('bash.exe のパス', 'D:\\bash.exe');
    // Typing has removed the error before the new path is sent.
    expect(screen.queryByRole('alert')).toBeNull();
    await press('Use this path');
  } else {
    bridge.checkGitBash.mockResolvedValue({ platform: 'win32', found: true, path: 'C:\\bash.exe' });
    await press('Re-check');
  }
  await screen.findByText('エージェントのセットアップ');
  // Going back now skips the Git Bash step, which shows that the state no longer lacks Git Bash.
  await press('戻る');
  await screen.findByText('Tolvan Agents へようこそ');
});

test('connections that have lost their credentials can sign in again, and a failure says why', async () => {
  const { bridge } = show({});
  // Removes the wizard that `show` has rendered. Only its bridge is needed here, and that stays in
  // place.
  cleanup();
  const lost = { ...GATEWAY, isAuthenticated: false, isDefault: true };
  const subscription = { ...lost, slug: 'codex', name: 'ChatGPT', providerType: 'openai', authType: 'oauth' } as const;
  bridge.listLlmConnectionsWithStatus.mockResolvedValue([lost, subscription]);
  // Must come before the render, because `Onboarding` reads the list once, when it is mounted.
  await refreshLlmConnections();
  render(<Onboarding onComplete={() => {}} />, { wrapper: ModalProvider });
  expect(await alertText()).toContain('認証情報ファイルが破損しています');
  bridge.startChatGptOAuth.mockResolvedValueOnce({ success: false, error: 'Offline' });
  await press('ChatGPT を再認証');
  expect(await alertText()).toBe('Offline');
  // Returns to the list of connections, from which the other one can be chosen.
  await press('戻る');
  await press('Gateway を再認証');
  await screen.findByDisplayValue('https://gateway.test');
});

test('after a refused address, the user is in its field again, and the error stays until the next change', async () => {
  const { bridge } = show({ connection: GATEWAY });
  bridge.testApiConnection.mockResolvedValue({ success: false, error: 'Cannot connect' });
  const address = await screen.findByLabelText('Base URL');
  // Submitting through `fireEvent` does not move the focus, so the field gets it first. The later
  // check then shows that this field has it again, and not the key field.
  address.focus();
  fireEvent.submit(address);
  expect(await alertText()).toBe('Cannot connect');
  expect(document.activeElement).toBe(address);
  type('Base URL', 'https://other.test');
  expect(screen.queryByRole('alert')).toBeNull();
});
