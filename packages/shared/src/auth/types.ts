/** The session that asked for a sign-in. */
export interface OAuthSessionContext {
  sessionId: string;
  /** The URL scheme of links that open the application. */
  deeplinkScheme: string;
}
