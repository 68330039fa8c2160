import { DEFAULT_DEEPLINK_SCHEME } from '@zorva-agent/shared/branding';
import { hasWorkspace } from '@zorva-agent/shared/config';
import { IPC_CHANNELS } from '../shared/channels.ts';
import type { DeepLinkNavigation, Outcome } from '../shared/records.ts';
import { segmentsOf } from '../shared/route-parser.ts';
import { DEEPLINK_SCHEME } from './application.ts';
import { mainLog } from './logger.ts';
import type { WindowChoice, WindowManager } from './window-manager.ts';

export interface DeepLinkTarget extends DeepLinkNavigation {
  /** If absent, the link opens in the window that the user works in. */
  workspaceId?: string;
  windowMode?: WindowChoice['newWindow'];
}

const VIEW_PREFIXES = new Set(['allSessions', 'flagged', 'state', 'sources', 'settings', 'skills']);

/**
 * Whether the address is a link to this application. Links in pages have the default scheme, even if this instance uses
 * another one, so both schemes count.
 */
export function isDeepLink(url: string): boolean {
  return [DEEPLINK_SCHEME, DEFAULT_DEEPLINK_SCHEME].some((scheme) => hasScheme(url, scheme));
}

/** Opens the target of a link from the system or from a page. Does nothing for an invalid link. */
export function handleDeepLink(url: string, windows: WindowManager, fromPageId?: number): Outcome {
  const target = isDeepLink(url) ? parseDeepLink(url) : null;
  if (!target && url.includes('auth-callback')) return { success: true };
  if (!target || !isKnownWorkspace(target.workspaceId)) return { success: false, error: 'Invalid deep link URL' };

  const { workspaceId, windowMode, ...navigation } = target;
  // The parameters are not logged, because they can contain the text of a message.
  mainLog.info('Following a deep link:', { ...target, actionParams: undefined });
  const { page } = windows.focusOrCreateWindow({ workspaceId, newWindow: windowMode, fromPageId });
  if (navigation.view || navigation.action) windows.sendToPage(page.id, IPC_CHANNELS.DEEP_LINK_NAVIGATE, navigation);
  return { success: true };
}

/** Finds the link among the application's command-line arguments. */
export function findDeepLink(argv: readonly string[]): string | undefined {
  return argv.find((argument) => hasScheme(argument, DEEPLINK_SCHEME));
}

/** Returns the target of a link with any scheme, or null if the link has none of the known forms. */
export function parseDeepLink(text: string): DeepLinkTarget | null {
  if (!URL.canParse(text)) return null;
  const { host, pathname, searchParams } = new URL(text);
  const segments = pathname.split('/').filter(Boolean);
  const mode = searchParams.get('window');
  const window: DeepLinkTarget = mode === 'focused' || mode === 'full' ? { windowMode: mode } : {};
  if (host === 'workspace') {
    const [workspaceId, ...rest] = segments;
    return workspaceId ? { workspaceId, ...window, ...parseNavigation(rest, searchParams) } : null;
  }
  const navigation = parseNavigation([host, ...segments], searchParams);
  return navigation && { ...window, ...navigation };
}

function parseNavigation(segments: string[], query: URLSearchParams): DeepLinkNavigation | null {
  const path = segments.join('/');
  if (VIEW_PREFIXES.has(segments[0] ?? '')) return { view: path };
  const [first, action, id] = segmentsOf(path);
  if (first !== 'action') return null;
  const pairs = [...query].filter(([key]) => key !== 'window' && key !== 'sidebar');
  return { action, actionParams: { ...(id && { id }), ...Object.fromEntries(pairs) } };
}

function hasScheme(url: string, scheme: string): boolean {
  return url.toLowerCase().startsWith(`${scheme}://`);
}

/** Checks whether the workspace exists, because any web page can contain a link with an invented workspace id. */
function isKnownWorkspace(workspaceId: string | undefined): boolean {
  return workspaceId === undefined || hasWorkspace(workspaceId);
}
