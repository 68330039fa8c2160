import type { AgentProvider, SignInWay } from '@zorva-agent/core';
import { CHATGPT_OAUTH_CONFIG } from './chatgpt-oauth.ts';
import { CLAUDE_OAUTH_CONFIG } from './claude-oauth.ts';
import { GITHUB_OAUTH_CONFIG } from './github-oauth.ts';

const CLIENTS: Record<AgentProvider, { CLIENT_ID: string }> = {
  anthropic: CLAUDE_OAUTH_CONFIG,
  openai: CHATGPT_OAUTH_CONFIG,
  copilot: GITHUB_OAUTH_CONFIG,
};

export function signInWayOf(provider: AgentProvider): SignInWay {
  if (CLIENTS[provider].CLIENT_ID) return 'own-client';
  // The sign-in through Anthropic's runtime is off by default, because it needs Anthropic's approval.
  return provider === 'anthropic' && process.env.TOLVAN_CLAUDE_SIGN_IN !== 'runtime' ? 'none' : 'runtime';
}
