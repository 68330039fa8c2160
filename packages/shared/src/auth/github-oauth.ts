import { setTimeout } from 'node:timers/promises';
import * as z from 'zod';
import { optional } from '../validation/index.ts';
import { clientSettings } from './client-settings.ts';
import { openUrl } from './open-url.ts';
import { requestJson, toTokens, type TokenAnswer } from './provider-request.ts';
import { signInThroughRuntime } from './runtime-sign-in.ts';
import { requireSettings } from './subscription-sign-in.ts';

// Signs in to GitHub (RFC 8628). The person types a short code on the provider's page, while this module polls for the
// result.

/** The provider's addresses, and the client id that the application uses there. */
export const GITHUB_OAUTH_CONFIG = {
  CLIENT_ID: clientSettings.GITHUB_OAUTH_CLIENT_ID ?? '',
  DEVICE_CODE_URL: clientSettings.GITHUB_OAUTH_DEVICE_CODE_URL ?? '',
  TOKEN_URL: clientSettings.GITHUB_OAUTH_TOKEN_URL ?? '',
};

const SCOPE = 'read:user';
const SLOW_DOWN_SECONDS = 5;

export interface DeviceCodeInfo {
  userCode: string;
  /** The page where the person types the code. */
  verificationUri: string;
}

const deviceSchema = z.object({
  device_code: z.string().min(1),
  user_code: z.string().min(1),
  verification_uri: z.string().min(1),
  // `expires_in` and `interval` are in seconds. The upper limit prevents an overflow: a timer of many weeks would fire
  // at once.
  expires_in: z.coerce.number().positive().max(86_400).catch(900),
  interval: z.coerce.number().positive().catch(5),
});
type Device = z.infer<typeof deviceSchema>;

const optionalText = optional(z.string());
const refusalSchema = z
  .object({ error: optionalText, error_description: optionalText, interval: z.coerce.number().catch(0) })
  .catch({ interval: 0 });

let signIn = new AbortController();

/**
 * Returns an access token without an expiry, once the person has agreed. Cancels a sign-in that is still running.
 * `onDeviceCode` is not called if the agent runtime does the sign-in, because the person then needs no code.
 */
export async function startGithubOAuth(
  onStatus: (status: string) => void = () => {},
  onDeviceCode: (info: DeviceCodeInfo) => void = () => {},
): Promise<TokenAnswer> {
  cancelGithubOAuth();
  signIn = new AbortController();
  const { signal } = signIn;
  if (!GITHUB_OAUTH_CONFIG.CLIENT_ID) return signInThroughRuntime('copilot', onStatus, signal);
  requireSettings('GITHUB', GITHUB_OAUTH_CONFIG);

  onStatus('Requesting device code...');
  const device = await requestDeviceCode(signal);
  onDeviceCode({ userCode: device.user_code, verificationUri: device.verification_uri });

  onStatus('Opening browser for authentication...');
  await openUrl(device.verification_uri);
  onStatus('Waiting for authentication...');
  const tokens = await pollForTokens(device, signal);
  onStatus('Authentication successful!');
  return tokens;
}

export function cancelGithubOAuth(): void {
  signIn.abort(new Error('OAuth flow cancelled'));
}

async function requestDeviceCode(signal: AbortSignal): Promise<Device> {
  const failure = 'Failed to request device code';
  const body = new URLSearchParams({ client_id: GITHUB_OAUTH_CONFIG.CLIENT_ID, scope: SCOPE });
  const answer = await requestJson(GITHUB_OAUTH_CONFIG.DEVICE_CODE_URL, { failure, body, signal });
  const { data } = deviceSchema.safeParse(answer);
  if (data) return data;
  const { error, error_description } = refusalSchema.parse(answer);
  throw new Error(error_description || error || `${failure}: the answer has no code`);
}

async function pollForTokens(device: Device, signal: AbortSignal): Promise<TokenAnswer> {
  const deadline = Date.now() + device.expires_in * 1000;
  const body = new URLSearchParams({
    client_id: GITHUB_OAUTH_CONFIG.CLIENT_ID,
    device_code: device.device_code,
    grant_type: 'urn:ietf:params:oauth:grant-type:device_code',
  });
  let { interval } = device;
  while (Date.now() + interval * 1000 < deadline) {
    await setTimeout(interval * 1000, undefined, { signal }).catch(() => signal.throwIfAborted());
    const answer = await requestJson(GITHUB_OAUTH_CONFIG.TOKEN_URL, { failure: 'Token request failed', body, signal });
    const tokens = toTokens(answer);
    if (tokens) return tokens;

    const { error, error_description, interval: wanted } = refusalSchema.parse(answer);
    if (error === 'slow_down') interval = Math.max(interval + SLOW_DOWN_SECONDS, wanted);
    else if (error === 'expired_token') break;
    else if (error === 'access_denied') throw new Error('Access denied. The user cancelled the authorization.');
    else if (error !== 'authorization_pending') {
      const reason = error_description || error || 'Unknown error during token polling';
      throw new Error(reason.replaceAll(device.device_code, '…'));
    }
  }
  throw new Error('The device code has expired. Please try again.');
}
