import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import type { Settings } from '@anthropic-ai/claude-agent-sdk';
import { ensureLegacyConfigDir } from '../../directories/index.ts';
import { atomicWriteFileSync, isDebugEnabled } from '../../utils/index.ts';
import { DISALLOWED_TOOLS } from '../gate/index.ts';
import { ensureClaudeConfig } from './claude-config.ts';
import { commandEnvironment } from './command-environment.ts';
import { countRepetitions } from './provider-patience.ts';

// The Claude runtime is a script that bun runs in a process of its own. It starts in the user's project, which can come
// from a stranger, so no file there may influence it before the permission hook runs.

let interceptorPath: string | undefined;

/** Called once, when the application starts, with the path of the module that intercepts the runtime's requests. */
export function setInterceptorPath(path: string): void {
  interceptorPath = path;
}

/** Returns the options that all queries of the Claude runtime share. The overrides are added to its environment. */
export async function getDefaultOptions(envOverrides: Record<string, string> = {}) {
  await ensureClaudeConfig();
  const nothing = process.platform === 'win32' ? 'NUL' : '/dev/null';
  return {
    executable: findBun(),
    executableArgs: [
      // These options name an empty file, because bun would otherwise read ".env" and "bunfig.toml" in the project.
      `--env-file=${nothing}`,
      `--config=${nothing}`,
      `--tsconfig-override=${nothing}`, // the project's `paths` could replace the runtime's own modules
      ...(interceptorPath ? ['--preload', interceptorPath] : []),
    ],
    env: {
      // By default, the runtime repeats a request for minutes.
      CLAUDE_CODE_MAX_RETRIES: String(countRepetitions(500)),
      ...process.env,
      ...envOverrides,
      ...commandEnvironment(),
      // Turns off tool search, because the model would not see most tools until it searches for them.
      ENABLE_TOOL_SEARCH: 'false',
      // Turns off the runtime's own memory, which is separate for each folder. The model gets the user's preferences
      // instead, which apply everywhere.
      CLAUDE_CODE_DISABLE_AUTO_MEMORY: '1',
      // Turns off the built-in skill for repeated work, because the tools that it needs are not offered.
      CLAUDE_CODE_DISABLE_CRON: '1',
      ZORVA_DEBUG: isDebugEnabled() ? '1' : '0',
    },
    // Ignores the project's instructions and shell hooks, and the shell commands in a skill's text. Our own hooks still
    // run. `claudeMdExcludes` is necessary too, because the runtime would still add the rules in a subfolder, and every
    // file that they name after an "@".
    settingSources: [],
    settings: writeSettings({ disableAllHooks: true, disableSkillShellExecution: true, claudeMdExcludes: ['**'] }),
    // Also disables the runtime's own tools for plans and questions, because the application has its own.
    disallowedTools: [...DISALLOWED_TOOLS, 'AskUserQuestion', 'EnterPlanMode', 'ExitPlanMode'],
  };
}

/**
 * Writes the settings to a file of this user and returns its path. Otherwise the runtime writes them to a path that all
 * users of the machine share, and only the first user could start it.
 */
function writeSettings(settings: Settings): string {
  const file = join(ensureLegacyConfigDir(), 'claude-settings.json');
  atomicWriteFileSync(file, JSON.stringify(settings));
  return file;
}

/** Returns the path of bun's program, which is named "bun.exe" on every platform. */
function findBun(): string {
  return join(dirname(createRequire(import.meta.url).resolve('bun/package.json')), 'bin', 'bun.exe');
}
