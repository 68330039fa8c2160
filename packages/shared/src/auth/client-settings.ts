/**
 * The application's own OAuth clients and their addresses, read once at the start. Each `process.env` expression is
 * written out, because a release build replaces it with the value.
 */
export const clientSettings = {
  GOOGLE_OAUTH_CLIENT_ID: process.env.GOOGLE_OAUTH_CLIENT_ID,
  GOOGLE_OAUTH_CLIENT_SECRET: process.env.GOOGLE_OAUTH_CLIENT_SECRET,
  SLACK_OAUTH_CLIENT_ID: process.env.SLACK_OAUTH_CLIENT_ID,
  SLACK_OAUTH_CLIENT_SECRET: process.env.SLACK_OAUTH_CLIENT_SECRET,
  SLACK_RELAY_BASE_URL: process.env.SLACK_RELAY_BASE_URL,
  MICROSOFT_OAUTH_CLIENT_ID: process.env.MICROSOFT_OAUTH_CLIENT_ID,
  CLAUDE_OAUTH_CLIENT_ID: process.env.CLAUDE_OAUTH_CLIENT_ID,
  CLAUDE_OAUTH_AUTH_URL: process.env.CLAUDE_OAUTH_AUTH_URL,
  CLAUDE_OAUTH_TOKEN_URL: process.env.CLAUDE_OAUTH_TOKEN_URL,
  CLAUDE_OAUTH_REDIRECT_URI: process.env.CLAUDE_OAUTH_REDIRECT_URI,
  CHATGPT_OAUTH_CLIENT_ID: process.env.CHATGPT_OAUTH_CLIENT_ID,
  CHATGPT_OAUTH_AUTH_URL: process.env.CHATGPT_OAUTH_AUTH_URL,
  CHATGPT_OAUTH_TOKEN_URL: process.env.CHATGPT_OAUTH_TOKEN_URL,
  GITHUB_OAUTH_CLIENT_ID: process.env.GITHUB_OAUTH_CLIENT_ID,
  GITHUB_OAUTH_DEVICE_CODE_URL: process.env.GITHUB_OAUTH_DEVICE_CODE_URL,
  GITHUB_OAUTH_TOKEN_URL: process.env.GITHUB_OAUTH_TOKEN_URL,
};

/**
 * Removes the client secrets from the environment. Call this before the first child process starts, because child
 * processes inherit the environment.
 */
export function removeClientSettings(env = process.env): void {
  for (const name of Object.keys(clientSettings)) delete env[name];
}
