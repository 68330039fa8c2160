/*
 * Resolves a feature to its page under the configured documentation site and has the app bridge
 * open it. The site is asked for at each call, so nothing is cached here. Failures end in a toast
 * and are not thrown to the caller.
 */
import { toast } from 'sonner';
import { reportFailure } from './failure.ts';

export const DOC_LINKS = {
  sources: '/sources/overview',
  'sources-api': '/sources/apis/overview',
  'sources-mcp': '/sources/mcp-servers/overview',
  'sources-local': '/sources/local-filesystems',
  skills: '/skills/overview',
  statuses: '/statuses/overview',
  permissions: '/core-concepts/permissions',
  labels: '/labels/overview',
  workspaces: '/go-further/workspaces',
  themes: '/go-further/themes',
  'app-settings': '/reference/config/config-file',
  preferences: '/reference/config/preferences',
  sharing: '/go-further/sharing',
} as const;

export type DocFeature = keyof typeof DOC_LINKS;

/** Without a topic: the front page. */
export function getDocUrl(site: string, feature?: DocFeature): string {
  return site.replace(/\/+$/, '') + (feature ? DOC_LINKS[feature] : '');
}

/** Opens the documentation in the system's browser, or says that no site is set up. */
export async function openDocs(feature?: DocFeature): Promise<void> {
  try {
    const site = await window.appBridge.getDocsUrl();
    // Without this `await`, a rejected `openUrl` would bypass the `catch` below.
    if (site) return await window.appBridge.openUrl(getDocUrl(site, feature));
    toast.info('ドキュメントのアドレスが設定されていません', {
      id: 'no-docs',
      description: '環境変数 TOLVAN_DOCS_URL で設定できます。',
    });
  } catch (error) {
    reportFailure('ドキュメントを開けませんでした', error);
  }
}
