import { clientSettings } from './client-settings.ts';

/**
 * The addresses of Google, Slack and Microsoft, and the clients that the application uses there. Tokens are sent only
 * to the API hosts and their subdomains, whatever address a source's file contains.
 */
export const oauthSettings = {
  GOOGLE_AUTH_URL: 'https://accounts.google.com/o/oauth2/v2/auth',
  GOOGLE_TOKEN_URL: 'https://oauth2.googleapis.com/token',
  GOOGLE_USERINFO_URL: 'https://www.googleapis.com/oauth2/v2/userinfo',
  GOOGLE_API_HOSTS: ['googleapis.com'],
  GOOGLE_OAUTH_CLIENT_ID: clientSettings.GOOGLE_OAUTH_CLIENT_ID,
  GOOGLE_OAUTH_CLIENT_SECRET: clientSettings.GOOGLE_OAUTH_CLIENT_SECRET,

  SLACK_AUTH_URL: 'https://slack.com/oauth/v2/authorize',
  SLACK_TOKEN_URL: 'https://slack.com/api/oauth.v2.access',
  SLACK_API_HOSTS: ['slack.com'],
  /**
   * The address of a web page that redirects the browser to this machine. Slack needs it, because it redirects to https
   * addresses only.
   */
  SLACK_RELAY_BASE_URL: clientSettings.SLACK_RELAY_BASE_URL,
  SLACK_OAUTH_CLIENT_ID: clientSettings.SLACK_OAUTH_CLIENT_ID,
  SLACK_OAUTH_CLIENT_SECRET: clientSettings.SLACK_OAUTH_CLIENT_SECRET,

  MICROSOFT_AUTH_URL: 'https://login.microsoftonline.com/common/oauth2/v2.0/authorize',
  MICROSOFT_TOKEN_URL: 'https://login.microsoftonline.com/common/oauth2/v2.0/token',
  MICROSOFT_GRAPH_ME_URL: 'https://graph.microsoft.com/v1.0/me',
  MICROSOFT_API_HOSTS: ['graph.microsoft.com', 'outlook.office.com', 'outlook.office365.com', 'sharepoint.com'],
  MICROSOFT_OAUTH_CLIENT_ID: clientSettings.MICROSOFT_OAUTH_CLIENT_ID,
};
