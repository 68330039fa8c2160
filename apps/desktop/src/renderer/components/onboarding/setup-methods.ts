/*
 * Holds the static data that drives the connection setup, plus two lookups over it. Segments
 * describe the agents, and each setup method points to one segment and carries the texts for its
 * card and its credential screen. The `kind` of a screen tells whether the user types a key or
 * signs in, and both lookups and the onboarding hook branch on it. Nothing here changes at run
 * time, so a new method needs an id in the union and an entry in the record, and the lookups then
 * take it into account.
 */
import type { AgentProvider, LlmConnection } from '@zorva-agent/core';
import { providerTypeToAgentProvider } from '@zorva-agent/shared/config/connection-rules';
import { findProvider } from '@zorva-agent/shared/config/providers';
import { Cpu, CreditCard, Key, type LucideIcon } from 'lucide-react';

/**
 * These ids are also the keys of `SETUP_METHODS`. Its `Record` type makes the compiler reject an
 * id that has no entry.
 */
export type ApiSetupMethod =
  | 'claude_oauth'
  | 'anthropic_api_key'
  | 'chatgpt_oauth'
  | 'openai_api_key'
  | 'copilot_oauth';
export type ProviderSegment = AgentProvider;
/**
 * Copilot is left out because its only setup method is a sign-in, so no key screen can name it as
 * a provider.
 */
export type KeyProvider = Exclude<AgentProvider, 'copilot'>;

export const OUTSIDE_PAGES = {
  anthropicKeys: 'https://console.anthropic.com/settings/keys',
  claudeSettings: 'https://claude.ai/settings',
  openAiKeys: 'https://platform.openai.com/api-keys',
  copilotSettings: 'https://github.com/settings/copilot',
  openRouterModels: 'https://openrouter.ai/models',
  vercelModels: 'https://vercel.com/docs/ai-gateway',
  gitForWindows: 'https://git-scm.com/downloads/win',
};

interface Segment {
  id: ProviderSegment;
  label: string;
  /**
   * A fixed pair: first what runs as the main agent, then the ways to set it up.
   */
  description: [agent: string, ways: string];
  isBeta?: boolean;
  help: string;
  /**
   * Pairs of link text and address, in that order. Both are strings, so the compiler does not
   * notice if they are swapped.
   */
  links: [label: string, url: string][];
}

export const SEGMENTS: Segment[] = [
  {
    id: 'anthropic',
    label: 'Claude（推奨）',
    description: [
      'Claude Agent SDKをメインエージェントとして使用。',
      'Claudeサブスクリプションまたは APIキーで設定できます。',
    ],
    help: '最高品質のAIモデル。Claude Max サブスクリプション、または APIキーで利用可能',
    links: [
      ['APIキー取得', OUTSIDE_PAGES.anthropicKeys],
      ['Claude Max', OUTSIDE_PAGES.claudeSettings],
    ],
  },
  {
    id: 'openai',
    label: 'Codex（推奨）',
    description: [
      'Codex CLIをメインエージェントとして使用。',
      'ChatGPTサブスクリプションまたは OpenAI APIキーで設定できます。',
    ],
    isBeta: true,
    help: 'GPT-4oなどのモデルを利用',
    links: [['APIキー取得', OUTSIDE_PAGES.openAiKeys]],
  },
  {
    id: 'copilot',
    label: 'GitHub Copilot',
    description: ['Copilot Agentをメインエージェントとして使用。', 'GitHub Copilotサブスクリプションで設定できます。'],
    isBeta: true,
    help: 'GitHub Copilot サブスクリプションで利用',
    links: [['GitHub Copilot', OUTSIDE_PAGES.copilotSettings]],
  },
];

interface Screen {
  title: string;
  description: string;
}

/**
 * The variant for typing a key. `kind` is the discriminant: after a check for 'key', TypeScript
 * allows access to `provider`, `guidance` and `keysPage`.
 */
export interface KeyScreen extends Screen {
  kind: 'key';
  provider: KeyProvider;
  guidance: string;
  keysPage: string;
}

/**
 * The variant for signing in with an account. The optional texts differ by method: the Claude
 * entry sets none of them, and only the Copilot entry sets `runtimeNote`.
 */
export interface SignInScreen extends Screen {
  kind: 'sign-in';
  button: string;
  waiting: string;
  note?: string;
  /**
   * Shown if the agent runtime signs in instead of the application's own client, because the provider then asks the
   * user for more permissions.
   */
  runtimeNote?: string;
  success?: string;
}

interface SetupMethod {
  /**
   * Must equal the key of the entry in `SETUP_METHODS`. The lookups search the values and return
   * this field, so a mismatch would hand callers the wrong method.
   */
  id: ApiSetupMethod;
  /** The main process uses this name to find the template for the connection. */
  baseSlug: string;
  /**
   * Links a sign-in with the key method of the same agent. `findKeyMethod` and
   * `methodOfConnection` both match on it.
   */
  segment: ProviderSegment;
  card: { name: string; description: string; icon: LucideIcon };
  /**
   * The onboarding hook also reads the kind: a sign-in starts at once when a stored connection is
   * edited, and its slug is remembered for the next attempt.
   */
  screen: KeyScreen | SignInScreen;
}

/** All methods of setting up a connection, in the order in which the wizard shows their cards. */
export const SETUP_METHODS: Record<ApiSetupMethod, SetupMethod> = {
  claude_oauth: {
    id: 'claude_oauth',
    baseSlug: 'claude-max',
    segment: 'anthropic',
    card: { name: 'Claude Pro/Max', description: 'Claudeサブスクリプションで無制限に利用できます。', icon: CreditCard },
    screen: {
      kind: 'sign-in',
      title: 'Claudeアカウントに接続',
      description: 'Claudeサブスクリプションでマルチエージェントワークフローを利用します。',
      button: 'Claudeでサインイン',
      waiting: '接続中...',
    },
  },
  anthropic_api_key: {
    id: 'anthropic_api_key',
    baseSlug: 'anthropic-api',
    segment: 'anthropic',
    card: { name: 'Anthropic API Key', description: 'Anthropic、OpenRouter、または互換APIで従量課金。', icon: Key },
    screen: {
      kind: 'key',
      provider: 'anthropic',
      title: 'API設定',
      description:
        'APIキーを入力してください。OpenRouter、Ollama、または互換APIのカスタムエンドポイントも設定できます。',
      guidance: 'Anthropic コンソールから APIキーを取得してください。',
      keysPage: OUTSIDE_PAGES.anthropicKeys,
    },
  },
  chatgpt_oauth: {
    id: 'chatgpt_oauth',
    baseSlug: 'codex',
    segment: 'openai',
    card: {
      name: 'Codex · ChatGPT Plus/Pro',
      description: 'ChatGPT Plus/ProサブスクリプションでCodexを利用。',
      icon: Cpu,
    },
    screen: {
      kind: 'sign-in',
      title: 'ChatGPTに接続',
      description: 'ChatGPT Plus/ProサブスクリプションでCodexを利用します。',
      button: 'ChatGPTでサインイン',
      waiting: '接続中...',
      note: '上のボタンをクリックしてOpenAIアカウントでサインインしてください。ブラウザが認証画面を開きます。',
      success: '接続完了！ChatGPTサブスクリプションが利用可能です。',
    },
  },
  openai_api_key: {
    id: 'openai_api_key',
    baseSlug: 'codex-api',
    segment: 'openai',
    card: { name: 'Codex · OpenAI API Key', description: 'OpenAI Platform APIで従量課金。', icon: Key },
    screen: {
      kind: 'key',
      provider: 'openai',
      title: 'API設定',
      description: 'OpenAI APIキーを入力してください。',
      guidance: 'OpenAI Platform から APIキーを取得してください。',
      keysPage: OUTSIDE_PAGES.openAiKeys,
    },
  },
  copilot_oauth: {
    id: 'copilot_oauth',
    baseSlug: 'copilot',
    segment: 'copilot',
    card: { name: 'Copilot · GitHub', description: 'GitHub Copilotサブスクリプションで利用。', icon: Cpu },
    screen: {
      kind: 'sign-in',
      title: 'GitHub Copilotに接続',
      description: 'GitHub CopilotサブスクリプションでAIエージェントを利用します。',
      button: 'GitHubでサインイン',
      waiting: '認証待ち...',
      note: '上のボタンをクリックしてGitHubアカウントでサインインしてください。',
      runtimeNote: 'リポジトリ、Gist、Codespaces、組織へのアクセスも求められます。',
      success: '接続完了！GitHub Copilotサブスクリプションが利用可能です。',
    },
  },
};

/** Returns the method that uses a key for the same provider. It replaces a sign-in that is not available. */
export function findKeyMethod(signIn: ApiSetupMethod): ApiSetupMethod | undefined {
  // For 'claude_oauth' the segment is 'anthropic', which leads to 'anthropic_api_key'. For
  // 'copilot_oauth' no entry has a key screen, so the result is undefined and callers must handle
  // it.
  const { segment } = SETUP_METHODS[signIn];
  return Object.values(SETUP_METHODS).find((method) => method.segment === segment && method.screen.kind === 'key')?.id;
}

/**
 * Returns how a stored connection signs in. Returns null for the connection of a cloud service. The wizard has no
 * method for these, and any other method would send the secret to the wrong provider.
 */
export function methodOfConnection({ providerType, authType }: LlmConnection): ApiSetupMethod | null {
  // Has to come before the segment lookup, because the fallback at the end would otherwise pick a
  // method for a cloud connection too. A provider type that `findProvider` does not know passes
  // this check.
  if (findProvider(providerType)?.endpoint === 'cloud') return null;
  // Each authentication type other than 'oauth' counts as a key, including those that need no
  // secret.
  const kind = authType === 'oauth' ? 'sign-in' : 'key';
  const segment = providerTypeToAgentProvider(providerType);
  // Keeps the order of the record, which decides what the fallback below picks.
  const methods = Object.values(SETUP_METHODS).filter((method) => method.segment === segment);
  // Prefers the method of the matching kind, then the first one of the segment. A connection in
  // the 'copilot' segment without 'oauth' finds no key screen and so gets 'copilot_oauth'. The
  // result is null if the segment has no method at all; the onboarding hook then begins at its
  // initial step and adds a new connection instead of editing this one.
  return (methods.find(({ screen }) => screen.kind === kind) ?? methods[0])?.id ?? null;
}
