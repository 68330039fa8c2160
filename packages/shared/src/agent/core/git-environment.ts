/**
 * Git runs the programs that a repository's configuration names, also for `git status`, and a runtime calls git by itself
 * before anything is judged.
 */
const SETTINGS = {
  // A clone can bring a second repository along, as ordinary files.
  'safe.bareRepository': 'explicit',
  // Git only loses a speed-up.
  'core.fsmonitor': 'false',
};

/** For the environment of every agent runtime. Settings that the user has there stay, in front of ours. */
export function safeGitEnvironment(env: NodeJS.ProcessEnv = process.env): Record<string, string> {
  let count = /^\d+$/.test(env.GIT_CONFIG_COUNT ?? '') ? Number(env.GIT_CONFIG_COUNT) : 0;
  const variables: Record<string, string> = {};
  for (const [key, value] of Object.entries(SETTINGS)) {
    variables[`GIT_CONFIG_KEY_${count}`] = key;
    variables[`GIT_CONFIG_VALUE_${count++}`] = value;
  }
  return { ...variables, GIT_CONFIG_COUNT: String(count) };
}
