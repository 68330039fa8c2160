import { withPassingProcess } from './runtime-process.ts';
import type { Runtime, RuntimePlace } from './types.ts';

/** The person may have another account in these. What a company's certificates are is no account. */
const ACCOUNTS = /^(?:ANTHROPIC|CHATGPT|CLAUDE|CODEX(?!_CA_)|COPILOT|GH|GITHUB|OPENAI)_/i;

/** A runtime that signs somebody in, or renews tokens. It knows no account but the one that it is given. */
export function withSignInRuntime<Started extends Pick<Runtime, 'kill'>, Value>(
  create: (place: RuntimePlace) => Started,
  work: (runtime: Started) => Promise<Value>,
  signal?: AbortSignal,
): Promise<Value> {
  return withPassingProcess((place) => create({ ...place, env: withoutAccounts(place.env) }), work, signal);
}

function withoutAccounts(env: Record<string, string>): Record<string, string> {
  return Object.fromEntries(Object.entries(env).filter(([name]) => !ACCOUNTS.test(name)));
}
