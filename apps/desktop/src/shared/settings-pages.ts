/** The settings pages, in the order in which all lists show them. */
export const SETTINGS_PAGES = [
  { id: 'app', label: 'アプリ', description: '通知とアップデート' },
  { id: 'ai', label: 'AI', description: 'モデル、思考、接続' },
  { id: 'appearance', label: '外観', description: 'テーマ、フォント、ツールアイコン' },
  { id: 'input', label: '入力', description: '送信キー、スペルチェック' },
  { id: 'workspace', label: 'ワークスペース', description: '名前、アイコン、作業ディレクトリ' },
  { id: 'permissions', label: '権限', description: '探索モードのルール' },
  { id: 'labels', label: 'ラベル', description: 'セッションラベルの管理' },
  { id: 'shortcuts', label: 'ショートカット', description: 'キーボードショートカット' },
  { id: 'preferences', label: 'プリファレンス', description: 'ユーザー設定' },
] as const satisfies readonly SettingsPageDefinition[];

export interface SettingsPageDefinition {
  id: string;
  label: string;
  description: string;
}

/**
 * The union of the literal ids in the table, such as 'app' and 'ai'. It grows with the table,
 * because `as const` keeps the ids from widening to string.
 */
export type SettingsSubpage = (typeof SETTINGS_PAGES)[number]['id'];

export const VALID_SETTINGS_SUBPAGES: readonly SettingsSubpage[] = SETTINGS_PAGES.map(({ id }) => id);

/**
 * The comparison is exact, so 'App' is refused. Call this for a string from outside before passing
 * it to `getSettingsPage`.
 */
export function isValidSettingsSubpage(value: string): value is SettingsSubpage {
  return SETTINGS_PAGES.some(({ id }) => id === value);
}

/**
 * The error is reached only if an id got past the type check, for example through a cast.
 */
export function getSettingsPage(id: SettingsSubpage): SettingsPageDefinition {
  const page = SETTINGS_PAGES.find((candidate) => candidate.id === id);
  if (!page) throw new Error(`Unknown settings page: ${id}`);
  return page;
}
