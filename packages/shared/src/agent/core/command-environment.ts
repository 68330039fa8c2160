/**
 * These settings keep git from running programs that a repository's configuration names. Even `git status` runs such
 * programs, and a runtime calls git by itself before any permission check.
 */
const SETTINGS = {
  // Makes git ignore a second repository that a clone can contain among its ordinary files.
  'safe.bareRepository': 'explicit',
  // Keeps git from starting the file monitor, which can be any program that a repository names. Git also works without
  // it, but more slowly.
  'core.fsmonitor': 'false',
};

/**
 * Returns the settings above as environment variables for an agent runtime. They come after the git settings that `env`
 * already contains, so that those are kept.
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
