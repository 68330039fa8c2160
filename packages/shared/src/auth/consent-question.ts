/** The two hosts of a sign-in, as the user should see them. */
export interface SignInHosts {
  /** Shows the page on which the user gives consent. The token opens the user's account there. */
  consent: string;
  /** Receives the consent, and exchanges it for the token. */
  token: string;
}

let ask: ((hosts: SignInHosts) => Promise<boolean>) | undefined;

/** Sets the function that asks the user whether to continue. The application calls this once. */
export function setConsentQuestion(question: (hosts: SignInHosts) => Promise<boolean>): void {
  ask = question;
}

/**
 * Asks the user before the consent page opens, if another host exchanges the consent for a token. Honest servers do this
 * too, so it cannot be refused. But a malicious server can name the consent page of another service, and would then get
 * a token for the user's account there. Throws if the user does not want to continue.
 */
export async function confirmTokenHost(consentPage: string, tokenEndpoint: string): Promise<void> {
  const [consent, token] = [new URL(consentPage).host, new URL(tokenEndpoint).host];
  if (consent === token || (await ask?.({ consent, token }))) return;
  throw new Error('サインインを中止しました。');
}
