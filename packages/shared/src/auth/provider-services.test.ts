/*
 * Checks which service each provider's function infers from an address, and that an address that
 * belongs to none gives undefined instead of an exception.
 */
import { expect, test } from 'vitest';
import {
  inferGoogleServiceFromUrl,
  inferMicrosoftServiceFromUrl,
  inferSlackServiceFromUrl,
} from './provider-services.ts';

// The first row needs a path match that ignores case. The third is decided by the host alone,
// since its path names no service. The fourth only begins like a Google host.
test.each([
  [inferGoogleServiceFromUrl, 'https://www.googleapis.com/Gmail/v1/users/me', 'gmail'],
  [inferGoogleServiceFromUrl, 'https://googleapis.com/v4/spreadsheets', 'sheets'],
  [inferGoogleServiceFromUrl, 'https://docs.googleapis.com/v1', 'docs'],
  [inferGoogleServiceFromUrl, 'https://gmail.googleapis.com.example/gmail/', undefined],
  [inferSlackServiceFromUrl, 'https://api.slack.com', 'full'],
  [inferSlackServiceFromUrl, 'not an address', undefined],
  [inferMicrosoftServiceFromUrl, 'https://graph.microsoft.com/v1.0/me/mailFolders/inbox', 'outlook'],
  [inferMicrosoftServiceFromUrl, 'https://graph.microsoft.com/v1.0/me/events', 'microsoft-calendar'],
  [inferMicrosoftServiceFromUrl, 'https://graph.microsoft.com/v1.0/users', undefined],
  [inferMicrosoftServiceFromUrl, undefined, undefined],
])('%o: %s is %s', (infer, url, service) => expect(infer(url)).toBe(service));
