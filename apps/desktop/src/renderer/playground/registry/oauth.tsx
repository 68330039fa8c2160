import { type CallbackPageOptions, generateCallbackPage } from '@zorva-agent/shared/auth/callback-page';
import { defineEntry, text, toggle } from './define-entry.ts';

const FAILURES = {
  'Access Denied': 'The user denied the authorization request.',
  'Invalid Scope': 'The requested scope is invalid or unknown.',
  'Server Error': 'The authorization server encountered an unexpected condition.',
  'Expired Token': 'The authorization code has expired.',
  Generic: '',
};

export const oauthComponents = [
  defineEntry({
    id: 'oauth-callback',
    name: 'OAuth Callback Page',
    category: 'OAuth',
    description: 'Page shown in browser after OAuth authorization redirect',
    component: OAuthCallbackPreview,
    layout: 'full',
    props: {
      isSuccess: toggle(true, 'Whether authorization was successful'),
      errorDetail: text('', 'Error message (only shown when isSuccess is false)', 'Error message'),
    },
    variants: [
      { name: 'Success', props: { isSuccess: true } },
      ...Object.entries(FAILURES).map(([name, errorDetail]) => ({
        name: `Error - ${name}`,
        props: { isSuccess: false, errorDetail },
      })),
    ],
  }),
];

function OAuthCallbackPreview({ isSuccess, errorDetail }: Pick<CallbackPageOptions, 'isSuccess' | 'errorDetail'>) {
  const title = isSuccess ? 'Authorization Complete' : 'Authorization Failed';
  // Removes the script that closes the page after a successful sign-in. The frame has the security policy of the
  // playground, which would block the script and log an error.
  const page = generateCallbackPage({ title, isSuccess, errorDetail }).replace(/<script>.*?<\/script>/s, '');
  // The key makes React create a new frame for each page. An existing frame may ignore a new page while it is still
  // loading the old one.
  return <iframe key={page} title="OAuth Callback Preview" sandbox="" srcDoc={page} className="size-full" />;
}
