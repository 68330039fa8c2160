/*
 * Fills a sample home with overlong names and texts and with items in many different states. crowd
 * first edits the configuration, then adds statuses, labels, sources and a skill, and finally
 * writes the sessions that refer to them. The shared id "long" ties these together, so renaming it
 * in one place breaks the references elsewhere. AGENTS and SCHEDULE are only exported here; crowd
 * does not write them.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { StoredMessage } from '@zorva-agent/core';
import { getDefaultLabelConfig } from '@zorva-agent/shared/labels';
import { getDefaultStatusConfig } from '@zorva-agent/shared/statuses';
import { storedMessages } from './conversation-helpers.ts';
import { configDir } from './running-application.ts';
import type { SampleHome } from './sample-home.ts';

// Adds content that makes the layout difficult: one item of every kind, each with a name that is too long.

export const long = (subject: string) =>
  `${subject}（第三四半期の全社横断プロジェクトに関する確認と引き継ぎのためのもの）`;

/**
 * Has no spaces, so a line can break only where the layout allows breaks within Japanese text.
 */
const SENTENCE = '取引先から届いた請求書と発注書を突き合わせ、金額や日付に食い違いがあれば担当者に知らせます。';
/**
 * Also used as a real file name: 38 characters of three UTF-8 bytes each plus ".md" make 117
 * bytes, below the usual limit of 255.
 */
const FILE = `${long('議事録')}.md`;
/**
 * Objects become a single line of JSON; diff and mermaid bodies are strings and keep their line
 * breaks.
 */
const fence = (language: string, body: string | object) =>
  `\`\`\`${language}\n${typeof body === 'string' ? body : JSON.stringify(body)}\n\`\`\``;

/**
 * Expects a home whose config.json already has a workspace and a model connection, since the first
 * entry of each is renamed.
 */
export async function crowd(sample: SampleHome): Promise<void> {
  renameInConfig(sample);
  addOrder(sample);
  addSourcesAndSkills(sample);
  await addSessions(sample);
}

/**
 * The position picks the name, so "clerk" at 1 gets the second one. Both lists must keep the same
 * length, or the fallback leaves only the long suffix.
 */
export const AGENTS = ['sales', 'clerk', 'writer'].map((slug, at) => ({
  slug,
  name: long(['営業', '経理', '書記'][at] ?? ''),
  systemPrompt: SENTENCE,
  skillSlugs: ['long'],
  enabledSourceSlugs: ['long'],
}));

/**
 * The expression asks for 31 February, a day that never comes, so the entry can be enabled without
 * ever firing.
 */
export const SCHEDULE = { id: 'never', label: long('週報'), cron: '0 0 31 2 *', prompt: SENTENCE, enabled: true };

function renameInConfig({ home, workspace, write }: SampleHome): void {
  const file = join(configDir(home), 'config.json');
  const config = JSON.parse(readFileSync(file, 'utf8'));
  const name = long('営業本部');
  // The workspace name is stored in two files, here and in the workspace's own config.json, and
  // both get the same value.
  config.workspaces[0].name = name;
  config.llmConnections[0].name = long('社内ゲートウェイ');
  config.llmConnections.push({ slug: 'codex', name: 'Codex', providerType: 'openai', authType: 'oauth', createdAt: 2 });
  writeFileSync(file, JSON.stringify(config));
  const own = JSON.parse(readFileSync(join(workspace.rootPath, 'config.json'), 'utf8'));
  // Spreading the values just read keeps the other settings of the workspace.
  write('config.json', { ...own, name });
}

function addOrder({ write }: SampleHome): void {
  const statuses = getDefaultStatusConfig();
  const status = { id: 'long', label: long('承認待ち'), isFixed: false, isDefault: false, order: 5 };
  write('statuses/config.json', { ...statuses, statuses: [...statuses.statuses, { ...status, category: 'open' }] });
  const labels = getDefaultLabelConfig();
  // Accepts a half-width or full-width colon and optional spaces. From "請求書番号: INV-1234-567890"
  // the group captures "INV-1234-567890", which $1 makes the label's value.
  const autoRules = [
    { pattern: '請求書番号[:：]\\s*(INV-[0-9]{4}-[0-9]{6})', valueTemplate: '$1', description: SENTENCE },
  ];
  // The defaults stay and two labels with values are added; the main session uses both.
  labels.labels.push(
    { id: 'long', name: long('請求'), color: 'accent', valueType: 'string', autoRules },
    { id: 'due', name: '期限', valueType: 'date' },
  );
  write('labels/config.json', labels);
  write('views.json', { version: 1, views: [{ id: 'long', name: long('未読'), expression: 'hasUnread' }] });
  // Anchored at both ends: "make lint" and "make test" match, but not with a further argument.
  write('permissions.json', { allowedBashPatterns: [{ pattern: '^make\\s+(lint|test)$', comment: SENTENCE }] });
}

function addSourcesAndSkills({ write, project }: SampleHome): void {
  // The slug doubles as id, provider and folder name. The given fields are spread last, so they
  // could override these.
  const source = (slug: string, name: string, fields: object) =>
    write(`sources/${slug}/config.json`, { id: slug, slug, name, provider: slug, enabled: true, ...fields });
  // Shows a failed connection. The address repeats an 11-character segment twelve times, which
  // gives 132 characters without a space.
  source('long', long('会計'), {
    type: 'api',
    tagline: SENTENCE,
    api: { baseUrl: `http://127.0.0.1:9/${'accounting/'.repeat(12)}`, authType: 'bearer' },
    connectionStatus: 'failed',
    connectionError: SENTENCE,
  });
  // Thirty list items make the guide long in height as well as in width.
  write('sources/long/guide.md', `# ${long('使い方')}\n\n${`- ${SENTENCE}\n`.repeat(30)}`);
  write('sources/long/permissions.json', {
    blockedTools: ['WebFetch'],
    allowedApiEndpoints: [{ method: 'POST', path: '^/v2/orders/[0-9]+/shipments/search$', comment: SENTENCE }],
  });
  source('server', long('社内検索'), { type: 'mcp', mcp: { url: 'http://127.0.0.1:9/mcp', authType: 'oauth' } });
  source('folder', long('共有フォルダ'), { type: 'local', local: { path: project } });
  // The folder name is the slug by which AGENTS refers to this skill; the long name stands only in
  // the front matter.
  write(
    'skills/long/SKILL.md',
    `---\nname: ${long('照合')}\ndescription: ${SENTENCE}\nalwaysAllow: [Bash]\n---\n${SENTENCE}`,
  );
}

async function addSessions({ addSession, write, project, workspace }: SampleHome): Promise<void> {
  // The given fields come last, so a session can replace a default or add settings of its own.
  const add = (id: string, messages: Omit<StoredMessage, 'id'>[], fields = {}) =>
    addSession({
      id,
      name: long('請求書の照合'),
      lastMessageAt: Date.now(),
      workingDirectory: project,
      messages: storedMessages(...messages),
      ...fields,
    });
  const file_path = join(project, FILE);
  writeFileSync(file_path, `# ${long('議事録')}\n\n${SENTENCE}`);
  // The same text exists twice: in the project, for the attachment and the Edit call, and in the
  // session's data folder.
  write(`sessions/long/data/${FILE}`, `# ${long('議事録')}\n\n${SENTENCE}`);
  write('sessions/long/data/numbers.json', { 合計: 4711, 摘要: SENTENCE });
  write('sessions/long/data/chart.svg', CHART);
  write('sessions/long/data/paper.pdf', PDF);
  const attachment = { id: 'file', name: FILE, mimeType: 'text/markdown', size: 1, storedPath: file_path };
  // The range covers the 13 characters of "[source:long]", which therefore has to stand at the
  // very start of the message.
  const mention = { label: long('会計'), rawText: '[source:long]', start: 0, end: 13 };
  const todos = ['completed', 'in_progress', 'pending'].map((status) => ({
    content: SENTENCE,
    activeForm: SENTENCE,
    status,
  }));

  // One turn with a mention, an attachment, successful calls and a failed one. Bash spreads the
  // result of tool first, so its error status replaces "completed". In the session's labels, "::"
  // separates a label id from its value; "bug" has none.
  await add(
    'long',
    [
      {
        type: 'user',
        content: `[source:long] ${SENTENCE}`,
        badges: [{ ...mention, type: 'source' }],
        attachments: [{ ...attachment, type: 'text', wasResized: false }],
      },
      tool('Read', { file_path: join(project, 'src/cart.ts') }, '1\tconst total = 0;'),
      tool('Edit', { file_path, old_string: '未確認', new_string: SENTENCE }, 'Updated'),
      {
        ...tool('Bash', { command: 'npm run reconcile -- --quarter 3' }, SENTENCE),
        toolStatus: 'error',
        isError: true,
      },
      tool('TodoWrite', { todos }, 'Updated'),
      { type: 'assistant', content: SENTENCE },
    ],
    {
      sessionStatus: 'long',
      isFlagged: true,
      llmConnection: 'fake',
      labels: [`long::${long('値')}`, 'due::2026-01-30', 'bug'],
      enabledSourceSlugs: ['long', 'folder'],
    },
  );

  // Only the heading is long. The key stays short because it must equal the property names in the
  // rows.
  const columns = ['取引先', '摘要'].map((label) => ({ key: label, label: long(label) }));
  const table = { title: long('一覧'), columns, rows: [{ 取引先: long('株式会社'), 摘要: SENTENCE }] };
  // The preview names ./page.html, so the file goes into the project, which is the session's
  // working directory.
  writeFileSync(join(project, 'page.html'), `<h1>${SENTENCE}</h1>`);
  const blocks = {
    table: [fence('datatable', table), fence('spreadsheet', table)],
    diagram: [
      SENTENCE,
      fence('mermaid', `graph LR\n  A[受領] --> B[${long('照合')}] --> C[支払]`),
      fence('json', table),
    ],
    preview: [
      fence('diff', `--- a/x.txt\n+++ b/x.txt\n@@ -1 +1 @@\n-未確認\n+${SENTENCE}`),
      fence('html-preview', { title: long('報告'), src: './page.html' }),
    ],
  };
  // The keys of blocks become session ids. Each session gets one answer, with blank lines keeping
  // its parts separate.
  for (const [id, parts] of Object.entries(blocks)) await add(id, [{ type: 'assistant', content: parts.join('\n\n') }]);

  const plan = `# ${long('計画')}\n\n1. ${SENTENCE}\n2. ${SENTENCE}\n\n- [x] 受領\n- [ ] 照合`;
  await add('plan', [{ type: 'plan', content: plan, planPath: join(workspace.rootPath, 'plan.md') }], {
    permissionMode: 'safe',
  });
  await add('notices', [
    { type: 'info', content: SENTENCE },
    { type: 'warning', content: SENTENCE },
    { type: 'error', content: SENTENCE, errorTitle: 'Service Error', errorDetails: [SENTENCE], errorCanRetry: true },
  ]);
  await add('credential', [signIn({ authRequestType: 'credential', authCredentialMode: 'basic', authHint: SENTENCE })]);
  // One request for each outcome: completed, failed and still pending. The ids differ, the last
  // being the default "request", so they stay three separate requests.
  await add('sign-in', [
    signIn({
      authRequestId: 'done',
      authStatus: 'completed',
      authEmail: 'keiri@example.com',
      authWorkspace: long('経理'),
    }),
    signIn({ authRequestId: 'failed', authStatus: 'failed', authError: SENTENCE }),
    signIn({}),
  ]);
  // Sessions without messages, which still carry the long name in a list.
  for (const id of ['new', 'asks', 'works', 'unsaved']) await add(id, []);
}

/**
 * The tool's name serves as the call's id too, so a session may use each tool only once if the ids
 * are to stay unique.
 */
function tool(toolName: string, toolInput: Record<string, unknown>, toolResult: string): Omit<StoredMessage, 'id'> {
  const call = { toolName, toolUseId: toolName, toolInput, toolResult, toolIntent: long('確認する') };
  return { type: 'tool', content: '', toolStatus: 'completed', ...call };
}

/**
 * Without fields this is a pending OAuth request for the source "long"; whatever is passed
 * overrides that.
 */
function signIn(fields: Partial<StoredMessage>): Omit<StoredMessage, 'id'> {
  return {
    type: 'auth-request',
    content: '',
    authRequestId: 'request',
    authRequestType: 'oauth',
    authStatus: 'pending',
    authSourceSlug: 'long',
    authSourceName: long('会計'),
    ...fields,
  };
}

/**
 * This constant and the next are set after the functions that use them, so crowd must not be
 * called while this module is still loading.
 */
const CHART =
  '<svg xmlns="http://www.w3.org/2000/svg" width="200" height="200"><circle cx="100" cy="100" r="80" fill="teal"/></svg>';

const PDF = `%PDF-1.4
1 0 obj <</Type /Catalog /Pages 2 0 R>> endobj
2 0 obj <</Type /Pages /Kids [3 0 R] /Count 1>> endobj
3 0 obj <</Type /Page /Parent 2 0 R /MediaBox [0 0 200 100]>> endobj
trailer <</Root 1 0 R>>`;
