import { ZORVA_LOGO_HTML } from '../branding/logo.ts';
import type { OAuthSessionContext } from './types.ts';

// This module uses no Node functions, because the component playground shows the page too.

export interface CallbackPageOptions {
  title: string;
  isSuccess: boolean;
  /** Why the sign-in failed. */
  errorDetail?: string;
  /** The link that leads back to the application. */
  deeplinkUrl?: string;
}

/** Returns the link to the session that asked for the sign-in. */
export function buildOAuthDeeplinkUrl(context?: OAuthSessionContext): string | undefined {
  if (!context?.sessionId || !context.deeplinkScheme) return undefined;
  return `${context.deeplinkScheme}://allSessions/session/${encodeURIComponent(context.sessionId)}`;
}

/** Returns the page that the browser shows after a sign-in. After a success the page closes itself. */
export function generateCallbackPage({ title, isSuccess, errorDetail, deeplinkUrl }: CallbackPageOptions): string {
  const failure = errorDetail ? `Authorization failed: ${errorDetail}` : 'Authorization failed';
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>Zorva - ${escapeHtml(title)}</title>
<style>${STYLE}</style>
</head>
<body>
<pre aria-hidden="true">${ZORVA_LOGO_HTML}</pre>
<p role="status" class="card ${isSuccess ? 'success' : 'failure'}">${
    isSuccess ? 'Authorization successful' : escapeHtml(failure)
  }</p>
<p>${isSuccess ? 'You can now return to the application.' : 'Please close this window and try again.'}</p>
${deeplinkUrl ? `<a href="${escapeHtml(deeplinkUrl)}">Zorva Agents</a>` : ''}
${isSuccess ? `<script>${LEAVE}</script>` : ''}
</body>
</html>`;
}

const LEAVE = `setTimeout(() => { document.querySelector('a')?.click(); window.close(); }, 1500)`;

const STYLE = `
:root { color-scheme: light dark; font: 16px/1.5 system-ui, sans-serif; }
body { display: grid; gap: 16px; place-content: center; justify-items: center; min-height: 90vh; text-align: center; }
pre { font-size: min(2vw, 10px); line-height: 1.2; }
p { margin: 0; max-width: 32rem; overflow-wrap: anywhere; }
.card { padding: 16px 32px; border-radius: 8px; }
.success { background: light-dark(#dcfce7, #14532d); }
.failure { background: light-dark(#fee2e2, #7f1d1d); }
a { padding: 8px 24px; border-radius: 8px; background: CanvasText; color: Canvas; text-decoration: none; }
`;

function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
}
