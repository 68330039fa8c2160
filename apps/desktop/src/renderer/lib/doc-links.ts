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

/** Returns the address of a feature's documentation, or of the front page if no feature is given. */
export function getDocUrl(site: string, feature?: DocFeature): string {
  return site.replace(/\/+$/, '') + (feature ? DOC_LINKS[feature] : '');
}

/** Opens the documentation in the system's browser. Show a link to it only if `useHasDocs` returns true. */
export async function openDocs(feature?: DocFeature): Promise<void> {
  try {
    await window.appBridge.openUrl(getDocUrl(await window.appBridge.getDocsUrl(), feature));
  } catch (error) {
    reportFailure('ドキュメントを開けませんでした', error);
  }
}
