/**
 * These settings keep git from running programs that a repository's configuration names. Even `git status` runs such
 * programs, and a runtime calls git by itself before any permission check.
 */
const GIT_SETTINGS = {
  // Makes git ignore a second repository that a clone can contain among its ordinary files.
  'safe.bareRepository': 'explicit',
  // Keeps git from starting the file monitor, which can be any program that a repository names. Git also works without
  // it, but more slowly.
  'core.fsmonitor': 'false',
};

/**
 * Replaces the user's editor with a program that ends at once. Nobody could see or close an editor that a command opens,
 * for example `git commit` without a message.
 */
const NO_EDITOR = { EDITOR: 'true', VISUAL: 'true', GIT_EDITOR: 'true', GIT_SEQUENCE_EDITOR: 'true' };

/**
 * Returns environment variables for programs that run commands without a terminal: the agent runtimes, and hooks
 * without the mode "allow-all". The git settings are numbered after those that `env` already contains, so that none is
 * replaced.
 */
export function commandEnvironment(env: NodeJS.ProcessEnv = process.env): Record<string, string> {
  let count = /^\d+$/.test(env.GIT_CONFIG_COUNT ?? '') ? Number(env.GIT_CONFIG_COUNT) : 0;
  const variables: Record<string, string> = { ...NO_EDITOR };
  for (const [key, value] of Object.entries(GIT_SETTINGS)) {
    variables[`GIT_CONFIG_KEY_${count}`] = key;
    variables[`GIT_CONFIG_VALUE_${count++}`] = value;
  }
  return { ...variables, GIT_CONFIG_COUNT: String(count) };
}
