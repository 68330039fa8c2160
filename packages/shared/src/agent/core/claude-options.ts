import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import type { Settings } from '@anthropic-ai/claude-agent-sdk';
import { ensureLegacyConfigDir } from '../../directories/index.ts';
import { atomicWriteFileSync, isDebugEnabled } from '../../utils/index.ts';
import { DISALLOWED_TOOLS } from '../gate/index.ts';
import { ensureClaudeConfig } from './claude-config.ts';
import { safeGitEnvironment } from './git-environment.ts';

// The Claude runtime is a script that bun runs in a process of its own. It starts in the user's project, which may be a
// stranger's: nothing there may steer it before the permission hook does.

let interceptorPath: string | undefined;

/** Called once, at start, with the module that sees all requests of the runtime. */
export function setInterceptorPath(path: string): void {
  interceptorPath = path;
}

/** The options that all queries of the Claude runtime have in common. The overrides are for the environment. */
export async function getDefaultOptions(envOverrides: Record<string, string> = {}) {
  await ensureClaudeConfig();
  const nothing = process.platform === 'win32' ? 'NUL' : '/dev/null';
  return {
    executable: findBun(),
    executableArgs: [
      // In place of the project's own files, which bun would obey.
      `--env-file=${nothing}`,
      `--config=${nothing}`,
      `--tsconfig-override=${nothing}`, // its `paths` can put any file in the place of the runtime
      ...(interceptorPath ? ['--preload', interceptorPath] : []),
    ],
    env: {
      // By default a wrong key is tried again for minutes.
      CLAUDE_CODE_MAX_RETRIES: '2',
      ...process.env,
      ...envOverrides,
      ...safeGitEnvironment(),
      // With the search, most tools are not offered.
      ENABLE_TOOL_SEARCH: 'false',
      // Only sessions in the same folder would read that memory. The user's preferences are for all.
      CLAUDE_CODE_DISABLE_AUTO_MEMORY: '1',
      // Removes a skill for repeated work, because the tools that it needs are not offered.
      CLAUDE_CODE_DISABLE_CRON: '1',
      ZORVA_DEBUG: isDebugEnabled() ? '1' : '0',
    },
    // No instructions and shell hooks of the project, and none that a skill's text brings along. Our own hooks stay.
    settingSources: [],
    settings: writeSettings({ disableAllHooks: true, disableSkillShellExecution: true }),
    // The application has its own way to plan and to ask.
    disallowedTools: [...DISALLOWED_TOOLS, 'AskUserQuestion', 'EnterPlanMode', 'ExitPlanMode'],
  };
}

/**
 * Returns the file's path. Settings that are not in a file the runtime puts into one itself, under the same name for all
 * users of the machine: only the first of them could start it.
 */
function writeSettings(settings: Settings): string {
  const file = join(ensureLegacyConfigDir(), 'claude-settings.json');
  atomicWriteFileSync(file, JSON.stringify(settings));
  return file;
}

/** The package has the program under this name on every platform. */
function findBun(): string {
  return join(dirname(createRequire(import.meta.url).resolve('bun/package.json')), 'bin', 'bun.exe');
}
