import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { atomicWriteFileSync } from '../../utils/index.ts';
import type { RuntimePlace, Verdict } from '../kept-runtime/types.ts';
import type { CodexAccess } from './access.ts';
import type { AppServerClient } from './app-server-client.ts';
import { hookListSchema } from './protocol.ts';

// Codex runs a hook before each call, and takes only exit code 2 for a failure that blocks. The hook hands the question to
// the gate, and the gate's answer to Codex. It must wait for as long as the user takes.

/** It starts in a fraction of Node's time. Most systems but Windows have it. */
const CURL = '/usr/bin/curl';

/** The token is not among curl's arguments: every user of the machine can read those. */
const CURL_HOOK = `${CURL} -q -sS --fail --noproxy '*' --config /dev/fd/3 --data-binary @- "$ZORVA_GATE_URL" 3<<END || exit 2
header = "authorization: Bearer $ZORVA_GATE_TOKEN"
END
`;

const NODE_HOOK = `const block = (reason) => {
  console.error(String(reason));
  process.exit(2);
};
process.on('uncaughtException', block);
const { ZORVA_GATE_URL: url, ZORVA_GATE_TOKEN: token } = process.env;
const options = { method: 'POST', headers: { authorization: 'Bearer ' + token } };
const request = require('node:http').request(url, options, (answer) => {
  if (answer.statusCode !== 200) block('The permission check fails with status ' + answer.statusCode);
  answer.on('error', block).pipe(process.stdout);
});
process.stdin.pipe(request);
`;

/** In seconds. */
const LONGEST_QUESTION = 2_000_000;

const UNWANTED_FEATURES = [
  // What is typed into a running command passes no hook.
  'unified_exec',
  // It would keep our whole environment in a file.
  'shell_snapshot',
  // It would begin turns that nobody sees.
  'goals',
  // They fetch, install or run things past the gate.
  'apps',
  'browser_use',
  'computer_use',
  'image_generation',
  'plugins',
  'skill_mcp_dependency_install',
  'tool_suggest',
];

/** Holds no secret: keys and the sources' servers go over the pipe. */
export async function writeConfig({ home, cwd }: RuntimePlace, { baseUrl, login }: CodexAccess): Promise<void> {
  const { stringify } = await import('smol-toml');
  const config = {
    cli_auth_credentials_store: 'ephemeral',
    model_provider: 'connection',
    model_providers: {
      connection: {
        name: baseUrl ? 'Compatible' : 'OpenAI', // Of "OpenAI" it asks what only OpenAI can do.
        base_url: baseUrl,
        requires_openai_auth: login ? true : undefined,
        request_max_retries: 0,
        stream_max_retries: 2,
      },
    },
    // Else the first thread marks the project as trusted, and obeys its configuration.
    projects: Object.fromEntries(withParents(cwd).map((folder) => [folder, { trust_level: 'untrusted' }])),
    shell_environment_policy: { exclude: ['ZORVA_GATE_*'] },
    features: Object.fromEntries(UNWANTED_FEATURES.map((name) => [name, false])),
    skills: { bundled: { enabled: false } },
    orchestrator: { skills: { enabled: false } },
    analytics: { enabled: false },
  };
  atomicWriteFileSync(join(home, 'config.toml'), stringify(config));
}

/** Returns what the hook needs in the runtime's environment. */
export function writeHook(home: string, gate: { url: string; token: string }): Record<string, string> {
  const hasCurl = process.platform !== 'win32' && existsSync(CURL);
  const script = join(home, hasCurl ? 'hook.sh' : 'hook.cjs');
  // Not bun, which would run what the project's bunfig.toml names.
  const command = [hasCurl ? '/bin/sh' : process.execPath, script].map(quoteForShell).join(' ');
  const hook = {
    type: 'command',
    // It speaks no TLS, and to read a company's certificates doubles the time that Node takes to start.
    command: `/usr/bin/env NODE_EXTRA_CA_CERTS= ${command}`,
    commandWindows: `& ${command}`,
    timeout: LONGEST_QUESTION,
  };
  atomicWriteFileSync(script, hasCurl ? CURL_HOOK : NODE_HOOK);
  atomicWriteFileSync(join(home, 'hooks.json'), JSON.stringify({ hooks: { PreToolUse: [{ hooks: [hook] }] } }));
  return { ZORVA_GATE_URL: gate.url, ZORVA_GATE_TOKEN: gate.token };
}

/** What Codex reads as the hook's answer. */
export function toHookOutput(verdict: Verdict): object {
  if (verdict.kind === 'allow') return {};
  const decision = { permissionDecision: 'deny', permissionDecisionReason: verdict.reason || 'Refused' };
  return { hookSpecificOutput: { hookEventName: 'PreToolUse', ...decision } };
}

/** A hook that is not trusted is skipped without a word. */
export async function trustHook(client: AppServerClient, home: string): Promise<void> {
  const find = async () => {
    const { data } = hookListSchema.parse(await client.request('hooks/list', { cwds: [home] }));
    return data[0]?.hooks.find(({ source }) => source === 'user');
  };
  const hook = await find();
  if (hook) {
    const value = { [hook.key]: { trusted_hash: hook.currentHash } };
    const edits = [{ keyPath: 'hooks.state', value, mergeStrategy: 'upsert' }];
    await client.request('config/batchWrite', { edits, reloadUserConfig: true });
  }
  if ((await find())?.trustStatus !== 'trusted') {
    throw new Error('This Codex program does not run the permission check, and cannot be used.');
  }
}

/** For the shell that Codex uses: PowerShell on Windows. */
export function quoteForShell(word: string): string {
  return `'${word.replaceAll("'", process.platform === 'win32' ? "''" : "'\\''")}'`;
}

function withParents(folder: string): string[] {
  return folder === dirname(folder) ? [folder] : [folder, ...withParents(dirname(folder))];
}
