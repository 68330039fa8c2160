import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { atomicWriteFileSync, ensureFolder } from '../../utils/index.ts';
import { countRepetitions } from '../core/provider-patience.ts';
import type { RuntimePlace, Verdict } from '../kept-runtime/types.ts';
import type { CodexAccess } from './access.ts';
import type { AppServerClient } from './app-server-client.ts';
import { hookListSchema } from './protocol.ts';

// Codex runs a hook before each tool call, and treats only exit code 2 as a failure that blocks the call. The hook
// sends the call to the gate and returns the gate's answer. It waits without a time limit, because the user may have to
// answer.

/** Used instead of Node if it exists, because it starts much faster. */
const CURL = '/usr/bin/curl';

/** curl reads the token from an open file, because every user of the machine can read curl's arguments. */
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

/** The time that the user has to answer, in seconds. */
const LONGEST_QUESTION = 2_000_000;

const UNWANTED_FEATURES = [
  // Text that is typed into a running command does not pass the hook.
  'unified_exec',
  // Stores the application's whole environment in a file.
  'shell_snapshot',
  // Starts turns that the user does not see.
  'goals',
  // These features download, install or run programs without the hook.
  'apps',
  'browser_use',
  'computer_use',
  'image_generation',
  'plugins',
  'skill_mcp_dependency_install',
  'tool_suggest',
];

/**
 * Programs that Codex considers harmless and runs without asking for an approval. But they can read the user's keys if
 * they run in the folder of the keys. Only the approval request contains this folder, so Codex must ask for these too.
 */
const TRUSTED_PROGRAMS = [
  'base64 cat cd cut echo expr false find git grep head id ls nl numfmt paste pwd rev rg sed seq stat tac tail tr true',
  'uname uniq wc which whoami',
  'bash powershell pwsh sh zsh', // in a command that starts another shell, such as `bash -c "cat a"`
].flatMap((names) => names.split(' '));

/**
 * Writes Codex's configuration without secrets. Codex gets keys and the sources' servers through its standard input.
 */
export async function writeConfig({ home, cwd }: RuntimePlace, { baseUrl, login }: CodexAccess): Promise<void> {
  const { stringify } = await import('smol-toml');
  const config = {
    cli_auth_credentials_store: 'ephemeral',
    model_provider: 'connection',
    model_providers: {
      connection: {
        // With the name "OpenAI", Codex sends requests that only OpenAI's own server supports.
        name: baseUrl ? 'Compatible' : 'OpenAI',
        base_url: baseUrl,
        requires_openai_auth: login ? true : undefined,
        // Codex can repeat a request in two ways. The first one is off, because Codex does not report it.
        request_max_retries: 0,
        stream_max_retries: countRepetitions(200),
      },
    },
    // Without this setting, the first thread would mark the project as trusted, and Codex would use the project's
    // configuration.
    projects: Object.fromEntries(withParents(cwd).map((folder) => [folder, { trust_level: 'untrusted' }])),
    // Codex would read the project's "AGENTS.md" without a permission check, and a clone can contain a link of this name to
    // the user's keys. The system prompt lists such files, so that the agent reads them with its tools.
    project_doc_max_bytes: 0,
    shell_environment_policy: { exclude: ['ZORVA_GATE_*'] },
    // Commands inherit this process's environment, which comes from the user's login shell. If each command started
    // another login shell, the system's profile would reset PATH, and Codex's own `rg` would not be found.
    allow_login_shell: false,
    features: Object.fromEntries(UNWANTED_FEATURES.map((name) => [name, false])),
    skills: { bundled: { enabled: false } },
    orchestrator: { skills: { enabled: false } },
    analytics: { enabled: false },
  };
  atomicWriteFileSync(join(home, 'config.toml'), stringify(config));
  const rule = `prefix_rule(pattern=[${JSON.stringify(TRUSTED_PROGRAMS)}], decision="prompt")\n`;
  atomicWriteFileSync(join(ensureFolder(join(home, 'rules')), 'default.rules'), rule);
}

/** Writes the hook. Returns the environment variables that it needs. */
export function writeHook(home: string, gate: { url: string; token: string }): Record<string, string> {
  const hasCurl = process.platform !== 'win32' && existsSync(CURL);
  const script = join(home, hasCurl ? 'hook.sh' : 'hook.cjs');
  // The script runs in Node instead of bun, because bun would run files that the project's bunfig.toml names.
  const command = [hasCurl ? '/bin/sh' : process.execPath, script].map(quoteForShell).join(' ');
  const hook = {
    type: 'command',
    // Without this setting, Node would read a company's certificates and take twice as long to start. The hook does not
    // need them, because it does not use TLS.
    command: `/usr/bin/env NODE_EXTRA_CA_CERTS= ${command}`,
    commandWindows: `& ${command}`,
    timeout: LONGEST_QUESTION,
  };
  atomicWriteFileSync(script, hasCurl ? CURL_HOOK : NODE_HOOK);
  atomicWriteFileSync(join(home, 'hooks.json'), JSON.stringify({ hooks: { PreToolUse: [{ hooks: [hook] }] } }));
  return { ZORVA_GATE_URL: gate.url, ZORVA_GATE_TOKEN: gate.token };
}

/** Returns the hook's answer in the form that Codex reads. */
export function toHookOutput(verdict: Verdict): object {
  if (verdict.kind === 'allow') return {};
  const decision = { permissionDecision: 'deny', permissionDecisionReason: verdict.reason || 'Refused' };
  return { hookSpecificOutput: { hookEventName: 'PreToolUse', ...decision } };
}

/** Marks the hook as trusted, because Codex skips every other hook without reporting it. */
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

/** Quotes a word for the shell that Codex uses, which is PowerShell on Windows. */
export function quoteForShell(word: string): string {
  return `'${word.replaceAll("'", process.platform === 'win32' ? "''" : "'\\''")}'`;
}

function withParents(folder: string): string[] {
  return folder === dirname(folder) ? [folder] : [folder, ...withParents(dirname(folder))];
}
