/** The session that asked for a sign-in. */
export interface OAuthSessionContext {
  sessionId: string;
  /** The scheme of the links that the system hands to the application. */
  deeplinkScheme: string;
}
