/**
 * These settings keep git from running programs that a repository's configuration names. Even `git status` runs such
 * programs, and a runtime calls git by itself before any permission check.
 */
const SETTINGS = {
  // A clone can contain a second repository among its ordinary files.
  'safe.bareRepository': 'explicit',
  // Keeps git from starting this program, which only makes git faster.
  'core.fsmonitor': 'false',
};

/**
 * Returns variables for the environment of an agent runtime. Git settings that the user has there are kept, and ours
 * come after them.
 */
export function safeGitEnvironment(env: NodeJS.ProcessEnv = process.env): Record<string, string> {
  let count = /^\d+$/.test(env.GIT_CONFIG_COUNT ?? '') ? Number(env.GIT_CONFIG_COUNT) : 0;
  const variables: Record<string, string> = {};
  for (const [key, value] of Object.entries(SETTINGS)) {
    variables[`GIT_CONFIG_KEY_${count}`] = key;
    variables[`GIT_CONFIG_VALUE_${count++}`] = value;
  }
  return { ...variables, GIT_CONFIG_COUNT: String(count) };
}
