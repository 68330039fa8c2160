import { withTemporaryProcess } from './runtime-process.ts';
import type { Runtime, RuntimePlace } from './types.ts';

/**
 * Variables that are removed, because they can contain another account of the user. Variables with a company's
 * certificates are kept.
 */
const ACCOUNTS = /^(?:ANTHROPIC|CHATGPT|CLAUDE|CODEX(?!_CA_)|COPILOT|GH|GITHUB|OPENAI)_/i;

/** Starts a runtime that signs the user in or renews tokens. It has access to no other account. */
export function withSignInRuntime<Started extends Pick<Runtime, 'kill'>, Value>(
  create: (place: RuntimePlace) => Started,
  work: (runtime: Started) => Promise<Value>,
  signal?: AbortSignal,
): Promise<Value> {
  return withTemporaryProcess((place) => create({ ...place, env: withoutAccounts(place.env) }), work, signal);
}

function withoutAccounts(env: Record<string, string>): Record<string, string> {
  return Object.fromEntries(Object.entries(env).filter(([name]) => !ACCOUNTS.test(name)));
}
