/*
 * Defines a tour through the application's window as a list of named scenes, each a row of steps.
 * `startTour` starts a crowded sample home and returns `show`, which closes what is open, runs the
 * steps of one scene and waits until the window has settled. The scenes share the window and its
 * state, and many begin where the previous one stopped, so a scene cannot simply be moved or shown
 * alone.
 */
import { mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { SETTINGS_PAGES } from '../src/shared/settings-pages.ts';
import { AGENTS, crowd, long, SCHEDULE } from './crowded-home.ts';
import { startSample } from './sample-home.ts';
import {
  at,
  attach,
  chat,
  chevron,
  click,
  css,
  dialog,
  fill,
  find,
  inChat,
  item,
  listRow,
  menu,
  nav,
  press,
  region,
  rightClick,
  role,
  say,
  sees,
  submenu,
  text,
  trigger,
  type,
  unfold,
  type Step,
} from './scene-steps.ts';
import { caughtUp, settled, started } from './window-driver.ts';

// Shows every screen, one after the other, in one window. Keep the order: the last scenes remove the workspace and the
// connections, which the other scenes need.

type Scene = [name: string, ...steps: Step[]];

/**
 * `show` presses Escape as long as one of these is present, so whatever matches has to close that
 * way or through the discard button.
 */
const LAYERS = '[role=dialog], [role=alertdialog], [role=menu], [role=listbox], [data-region=drawer]';

export async function startTour() {
  const env = {
    TOLVAN_DOCS_URL: 'https://docs.example.com',
    // With these client ids, the application itself signs in. Without them, an agent runtime would sign in, and would
    // contact the real provider. The sign-in to GitHub fails in these scenes, because its addresses are missing.
    CLAUDE_OAUTH_CLIENT_ID: 'client',
    GITHUB_OAUTH_CLIENT_ID: 'client',
  };
  // `crowd` prepares the home folder before the start. The agents come afterwards, because they
  // are created through the bridge of the running window.
  const sample = await startSample({ prepare: crowd, env });
  const page = await started(await sample.application.onlyPage());
  await page.evaluate(
    async ({ agents, schedule }) => {
      for (const agent of agents) await window.appBridge.createAgent(agent);
      // Runs after the loop, because the agent must exist before it can get a schedule.
      await window.appBridge.updateAgent('sales', { schedules: [schedule] });
    },
    { agents: AGENTS, schedule: SCHEDULE },
  );

  /** Closes everything that the previous scene has opened, and runs the steps. */
  async function show([, ...steps]: Scene): Promise<void> {
    // This button appears if a form with typed text is about to close.
    const discard = page.getByRole('button', { name: '破棄' });
    // Layers can lie on top of each other, for example a submenu on its menu, so they are counted
    // again after each key press.
    while ((await page.locator(LAYERS).count()) > 0) {
      if (await discard.isVisible()) await discard.click();
      else await page.keyboard.press('Escape', { delay: 50 });
    }
    await caughtUp(page);
    // The steps run strictly one after the other, and a step that fails ends the scene with its
    // error.
    for (const step of steps) await step(page, sample);
    await settled(page);
  }

  // `show` stays bound to this page. After `sample.restart`, it would still use the window of the
  // application that has quit.
  return { sample, page, show };
}

/**
 * Several scenes begin with these steps. `unfold` leaves the turn open if an earlier scene has
 * opened it.
 */
const steps = [chat('long'), unfold(css('[data-turn] [aria-expanded] >> nth=0'))];
/**
 * The sidebar may still be open from an earlier scene, and the button is clicked only if its file
 * region is not visible. Then the folder "data" is unfolded, so that the files in it can be
 * clicked.
 */
const files: Step[] = [
  chat('long'),
  async (page) => {
    if (!(await page.getByRole('region', { name: 'ファイル' }).isVisible()))
      await find(page, 'サイドバーを開く').click();
  },
  unfold('data'),
];
const addWorkspace = [click(/^Select workspace/), click(item('ワークスペースを追加...'))];
/**
 * Expects the page with the methods. A scene that comes from a later page of the wizard therefore
 * goes back first.
 */
const method = (tab: string, card: RegExp) => [click(role('tab', tab)), click(card), click('次へ')];
/**
 * One scene for each entry of `SETTINGS_PAGES`, so a new settings page joins the tour without a
 * change here.
 */
const settings = SETTINGS_PAGES.map(({ id }): Scene => [
  `settings: ${id}`,
  at(`settings/${id}`),
  sees(css('main section')),
]);

/**
 * Some scenes use the list that the previous one has left. "status menu" needs the row of the
 * session "long", which "session menu" has brought up, and "application menu" first presses Escape
 * to end the selection made by "several sessions".
 */
const LISTS: Scene[] = [
  ['all sessions', chat('cart'), sees(text('テストは 12 件'))],
  ['flagged', at('flagged'), sees(role('heading', 'フラグ付き'))],
  ['a status', at('state/long'), sees(role('heading', '承認待ち'))],
  [
    'a label',
    trigger(chevron('labels')),
    trigger(chevron('views')),
    click(nav('label:long')),
    sees(role('heading', '請求（')),
  ],
  ['archive', at('archived'), sees(listRow('old'))],
  ['filter menu', chat('long'), click('チャットをフィルター'), ...submenu('ステータス')],
  [
    'search',
    click('チャットをフィルター'),
    click(item('検索')),
    fill(css('[data-focus-zone=session-list] input'), '請求書'),
    sees(css('[data-slot=match-count]')),
  ],
  ['session menu', click(nav('flagged')), chat('long'), rightClick(listRow('long')), ...submenu('ラベル')],
  ['status menu', click(css('[data-session-id=long] [aria-label="Change todo state"]')), dialog],
  ['renaming', rightClick(listRow('long')), click(item('名前を変更')), dialog],
  ['deleting', rightClick(listRow('long')), click(item('削除')), sees('Delete')],
  ['several sessions', press(css('#item-long'), 'ControlOrMeta+a'), sees(text('件のセッションを選択中'))],
  ['application menu', press(css('#item-long'), 'Escape'), click('Zorva menu'), ...submenu('設定')],
  ['sidebar menu', rightClick(nav('label:long')), menu],
  ['help menu', click('ヘルプとドキュメント'), menu],
  ['workspaces', click(/^Select workspace/), menu],
  ["what's new", click(nav('whats-new')), sees(css('[role=dialog] h1'))],
];

/**
 * The scenes from "mode menu" to "working folder" act on the chat that "title menu" has opened,
 * and those from "mention menu" to "attachments" type into the chat of "model menu". The pattern
 * of "diff overlay" uses a lookahead, so it finds a button whose name contains both words in
 * either order. The last two scenes send a message and show the chat while it waits for a
 * permission or is still at work.
 */
const CONVERSATIONS: Scene[] = [
  ['steps of a turn', ...steps, sees(/reconcile/)],
  ['code overlay', ...steps, trigger(inChat(/cart\.ts/)), sees(text('const total'))],
  ['diff overlay', ...steps, trigger(inChat(/^(?=.*Edit).*議事録/)), sees(css('[role=dialog] [data-line]'))],
  ['terminal overlay', ...steps, trigger(inChat(/reconcile/)), dialog],
  ['title menu', chat('long'), click(css('main header button:has(h1)')), menu],
  ['mode menu', click(css('[data-tutorial=permission-mode-dropdown]')), dialog],
  ['label value', trigger(inChat(/^請求（/)), dialog],
  ['label date', trigger(inChat(/^期限/)), dialog],
  ['calendar', trigger(inChat(/^期限/)), click('Select date'), sees(css('[role=dialog] table'))],
  ['sources of a session', click(inChat(/会計|共有フォルダ|sources/)), dialog],
  ['working folder', click(inChat('shop')), dialog],
  ['right panel', ...files, sees('numbers.json')],
  [
    'document overlay',
    ...files,
    click(css('[aria-label=ファイル] button:has-text("議事録")')),
    sees(css('[role=dialog] h1')),
  ],
  ['JSON overlay', ...files, click('numbers.json'), sees(text('4711'))],
  ['image overlay', ...files, click('chart.svg'), sees(css('[role=dialog] img'))],
  ['PDF overlay', ...files, click('paper.pdf'), sees(css('[role=dialog] canvas'))],
  ['tables', at('skills'), sees(role('heading', 'スキル')), chat('table'), sees(css('table >> nth=1'))],
  [
    'table overlay',
    trigger(css('[data-turn] button[aria-label="View Fullscreen"] >> nth=1')),
    click('Table Controls'),
    menu,
  ],
  ['diagram', chat('diagram'), sees(css('svg text:has-text("支払")')), sees(css('.w-rjv'))],
  ['diagram overlay', trigger(css('[data-diagram] button[aria-label="View Fullscreen"]')), dialog],
  ['previews', chat('preview'), sees(css('iframe')), sees(css('[data-line]'))],
  ['plan', chat('plan'), click(/Accept/), menu],
  ['notices', chat('notices'), sees(text('Service Error'))],
  ['credential form', chat('credential'), sees(css('input[type=password]'))],
  ['sign-in cards', chat('sign-in'), sees(text('keiri@example.com'))],
  ['model menu', chat('new'), click(inChat(/sonnet/i)), menu],
  ['mention menu', type('@'), sees(role('option'))],
  ['command menu', type('/'), sees(role('option'))],
  ['label menu', type('#'), sees(role('option'))],
  ['attachments', type(''), attach(`${long('見積書')}.txt`), sees(role('list', '添付ファイル'))],
  ['permission form', chat('asks'), say('asks', `!tool Bash {"command":"touch ${long('報告書')}"}`), sees('許可')],
  ['at work', chat('works'), say('works', '!hang'), sees('停止')],
];

/**
 * "team" submits the form that "new team" has filled in, and "connection menu" uses the settings
 * page of "workspace overrides". "deleting an agent" stops at the question, which `show` then
 * closes with Escape, so the agent stays.
 */
const PAGES: Scene[] = [
  ['API source', at('sources/source/long'), region('ドキュメント')],
  ['rules overlay', trigger('フルスクリーン表示'), dialog],
  ['source with a short guide', at('sources/source/weather'), sees(text('一週間の予報'))],
  ['MCP source', at('sources/mcp/source/server'), sees(css('main p[role=status]'))],
  ['edit popover', click('Edit'), sees(css('[role=dialog] [contenteditable]'))],
  ['missing source', at('sources/source/gone'), sees(text('Source not found'))],
  ['skill', at('skills/skill/long'), region('権限モード')],
  ['agents', at('agents'), click(inChat('新規エージェント')), sees(role('textbox', 'スラッグ'))],
  [
    'new team',
    click(role('tab', 'エージェントチーム')),
    click('新規チーム'),
    fill(role('textbox', 'チーム名'), long('月次決算')),
    ...AGENTS.map(({ slug }) => click(role('checkbox', slug))),
  ],
  ['team', click('チーム作成'), sees('チームに一括適用')],
  ['teams', at('agents'), click(role('tab', 'エージェントチーム')), sees(/フロー 2本/)],
  ['agent', at('agents/agent/sales'), sees(role('textbox', 'cron'))],
  ['deleting an agent', click('削除'), sees(role('alertdialog'))],
  ...settings,
  ['theme menu', at('settings/appearance'), click(role('combobox', 'カラーテーマ')), sees(role('listbox'))],
  [
    'workspace overrides',
    at('settings/ai'),
    click(inChat(/^営業本部/)),
    click(role('combobox', 'Connection')),
    sees(role('listbox')),
  ],
  ['connection menu', click('Codex の操作'), menu],
  ['signing in again', click(/^社内ゲートウェイ.*の操作/), click(item('再認証')), sees(css('[role=dialog] input'))],
  ['adding a workspace', ...addWorkspace, sees(/新規作成/)],
  ['new workspace', ...addWorkspace, click(/新規作成/), fill(role('textbox', 'ワークスペース名'), long('営業本部'))],
  ['opening a folder', ...addWorkspace, click(/フォルダを開く/), sees('参照')],
  ['folder picker', ...addWorkspace, click(/フォルダを開く/), click('参照'), sees(role('option'))],
  [
    'failed save',
    chat('unsaved'),
    async (page, { workspace }) => {
      const file = join(workspace.rootPath, 'sessions/unsaved/session.jsonl');
      // The file has to go first, because a folder cannot be created where a file exists. The
      // folder in its place makes the next save of this session fail.
      rmSync(file);
      mkdirSync(join(file, 'in the way'), { recursive: true });
      // The command is not awaited, since the scene waits for the error message instead.
      await page.evaluate(() => void window.appBridge.sessionCommand('unsaved', { type: 'flag' }));
      await page.getByText('セッションをディスクに保存できませんでした').waitFor();
      // Removes the obstacle, so that later saves of this session can succeed.
      rmSync(file, { recursive: true });
    },
  ],
];

/**
 * The first scene switches to the second workspace, which is empty, and waits until the selector
 * shows its name. The following scenes stay there. The last one deletes the connections, and the
 * wizard scenes build on that.
 */
const EMPTY: Scene[] = [
  [
    'no sessions',
    click(/^Select workspace/),
    click(item('プライベート')),
    sees('Select workspace: プライベート'),
    at('allSessions'),
    sees(css('[data-slot=empty]')),
  ],
  ['no archive', at('archived'), sees(role('heading', 'アーカイブ'))],
  ['no sources', at('sources'), sees(role('heading', 'ソース'))],
  ['no skills', at('skills'), sees(role('heading', 'スキル'))],
  ['no agents', at('agents'), sees(text('エージェントはまだありません'))],
  [
    'no connections',
    (page) =>
      page.evaluate(async () => {
        // Deletes them one at a time, each after the previous deletion has finished.
        for (const slug of ['codex', 'fake']) await window.appBridge.deleteLlmConnection(slug);
      }),
    at('settings/ai'),
    sees(text('接続がありません')),
  ],
];

/**
 * Two states are set up through the bridge, each followed by a reload so that the window starts
 * again with it: a connection without a key leads to the request to sign in again, and no
 * connection leads to the welcome page. From there, each scene continues from the wizard page that
 * the previous one has left. "key form" enters the address of the fake provider, and "ready"
 * submits that form.
 */
const WIZARD: Scene[] = [
  [
    'lost credentials',
    (page) => page.evaluate(() => window.appBridge.setupLlmConnection({ slug: 'anthropic-api' })),
    (page) => page.reload(),
    sees(role('heading', '再認証が必要です')),
  ],
  ['reset question', click(/^アプリをリセット/), sees(role('alertdialog', 'アプリをリセット'))],
  [
    'welcome',
    (page) => page.evaluate(() => window.appBridge.deleteLlmConnection('anthropic-api')),
    (page) => page.reload(),
    sees('はじめる'),
  ],
  ['methods', click('はじめる'), sees(role('tab', 'Claude'))],
  ['Claude sign-in', ...method('Claude', /Claude Pro\/Max/), sees('Claudeでサインイン')],
  [
    'Copilot sign-in',
    click('戻る'),
    ...method('GitHub Copilot', /Copilot · GitHub/),
    click('GitHubでサインイン'),
    sees(role('alert')),
  ],
  ['endpoints', click('戻る'), ...method('Claude', /Anthropic API Key/), click(/Endpoint/), menu],
  [
    'key form',
    click(/Endpoint/),
    click(item('Custom')),
    (page, { provider }) => page.getByLabel('Base URL').fill(provider.url),
  ],
  ['ready', click('次へ'), sees(role('heading', '準備完了！'))],
];

/**
 * `EMPTY` has to come directly before `WIZARD`: the welcome page appears once "anthropic-api" is
 * deleted, provided that "codex" and "fake" are already gone.
 */
export const SCENES = [...LISTS, ...CONVERSATIONS, ...PAGES, ...EMPTY, ...WIZARD];
