/*
 * Supplies the texts, files and sessions that fill the sample home folder. The pieces tell one
 * story, so they have to agree: the same two versions of a calculation appear in the project's
 * file, in the recorded tool calls and in the final answer. `sampleSessions` builds the sessions
 * at call time, with times counted back from now, and `user`, `answer` and `tool` make their
 * messages.
 */
import { join } from 'node:path';
import type { StoredMessage, StoredSession } from '@zorva-agent/core';

// The content of the sample home folder.

const HOUR = 3_600_000;

/**
 * Rounds the tax for each item, while the new version taxes the sum once. For 3 items at 105, the
 * old one gives 116 * 3 = 348, and the new one rounds 346.5 down to 346. The table in
 * `CART_ANSWER` shows these numbers.
 */
const OLD_TOTAL = '  return items.reduce((sum, item) => sum + Math.round(item.price * 1.1) * item.count, 0);';
const NEW_TOTAL = `  const net = items.reduce((sum, item) => sum + item.price * item.count, 0);
  return Math.floor((net * 110) / 100);`;

const cartFile = (total: string) => `export interface Item {
  price: number;
  count: number;
}

export function total(items: Item[]): number {
${total}
}
`;

/**
 * The project holds the corrected calculation, as if the edit in the "cart" session had really
 * happened.
 */
export const PROJECT_FILES = {
  'README.md': '# Shop\n\n小さなオンラインショップです。\n',
  'src/cart.ts': cartFile(NEW_TOTAL),
};

export const WORKSPACE_FILES = {
  'sources/weather/config.json': {
    id: 'weather',
    name: '天気予報',
    slug: 'weather',
    enabled: true,
    provider: 'weather',
    type: 'api',
    icon: '🌤️',
    tagline: '全国の天気と気温を調べます',
    connectionStatus: 'connected',
    api: { baseUrl: 'http://127.0.0.1:9/v1/', authType: 'none' },
  },
  'sources/weather/guide.md': '# 天気予報\n\n`GET /forecast?city=東京` で一週間の予報が得られます。\n',
  'skills/review/SKILL.md': `---
name: コードレビュー
description: 変更を読み、誤りと改善点を重要な順に挙げます
icon: 🔍
---

差分を読み、動作が変わる箇所から順に確認してください。
`,
};

/**
 * The scenes look for the sentence about the 12 tests, which also matches the recorded output of
 * `npm test`.
 */
const CART_ANSWER = `原因は、**商品ごとに消費税を丸めていた**ことでした。明細が増えるほど誤差が積み重なります。

\`src/cart.ts\` で、税抜の合計に一度だけ税を掛けるように直しました。

\`\`\`ts
${NEW_TOTAL.replace(/^ {2}/gm, '')}
\`\`\`

| 注文 | 修正前 | 修正後 |
| --- | ---: | ---: |
| 105円 × 3 | 348円 | 346円 |
| 1,980円 × 1 | 2,178円 | 2,178円 |

テストは 12 件すべて通っています。`;

/**
 * The answer says that 関東 makes up half of the total: 1284 of 2464 orders are about 52%. Keep both
 * in step.
 */
const SALES_TABLE = {
  title: '地域別の売上',
  columns: [
    { key: 'region', label: '地域', type: 'text' },
    { key: 'orders', label: '注文数', type: 'number' },
    { key: 'growth', label: '前月比', type: 'percent' },
  ],
  rows: [
    { region: '関東', orders: 1284, growth: 0.12 },
    { region: '近畿', orders: 803, growth: 0.04 },
    { region: '九州', orders: 377, growth: -0.03 },
  ],
};

type SampleSession = Partial<StoredSession> & { id: string };
type Said = Omit<StoredMessage, 'id'>;

/** Returns the sample sessions, the newest first. */
export function sampleSessions(project: string): SampleSession[] {
  const file_path = join(project, 'src/cart.ts');
  // Puts a line number and a tab before each line. The number is the count of pieces before the
  // match: at offset 0 the empty text splits into one piece, so the first line gets 1, and the
  // second becomes "2", a tab and the `price` line.
  const numbered = cartFile(OLD_TOTAL).replace(/^.*\n/gm, (line, at, text: string) => {
    return `${text.slice(0, at).split('\n').length}\t${line}`;
  });
  const session = (id: string, name: string, hoursAgo: number, fields: Partial<StoredSession>, said: Said[]) => {
    const time = Date.now() - hoursAgo * HOUR;
    // Spaces the messages one millisecond apart, in order. Five messages get the times from `time
    // - 5` to `time - 1`, so the last one is just before `lastMessageAt`.
    const messages = said.map((message, at) => ({ id: `${id}-${at}`, ...message, timestamp: time - said.length + at }));
    // `fields` comes last, so a session can replace any of these values.
    return { id, name, createdAt: time - 60_000, lastMessageAt: time, workingDirectory: project, messages, ...fields };
  };
  return [
    session('cart', 'カートの合計金額がずれる', 0.1, { labels: ['bug', 'priority::1'], isFlagged: true }, [
      user('カートの合計金額が請求書と数円ずれます。原因を調べて直してください。'),
      tool('Read', { file_path }, numbered, '合計の計算を確認する'),
      tool('Edit', { file_path, old_string: OLD_TOTAL, new_string: NEW_TOTAL }, 'Updated', '税の丸めを一度にする'),
      tool('Bash', { command: 'npm test' }, 'Tests  12 passed (12)', 'テストを実行する'),
      answer(CART_ANSWER),
    ]),
    session('sales', '11月の売上まとめ', 2, { labels: ['research'], sessionStatus: 'needs-review', hasUnread: true }, [
      user('11月の売上を地域別にまとめてください。'),
      answer(`関東が全体の半分を占めています。\n\n\`\`\`datatable\n${JSON.stringify(SALES_TABLE)}\n\`\`\``),
    ]),
    session('notice', '年末年始の配送のお知らせ', 26, { labels: ['writing'], permissionMode: 'safe' }, [
      user('年末年始の配送について、お知らせの文面を考えてください。'),
      answer('## 年末年始の配送について\n\n12月29日から1月3日までのご注文は、1月4日より順次発送いたします。'),
    ]),
    session('images', '商品画像の読み込みを速くする', 75, { labels: ['code'], sessionStatus: 'done' }, [
      user('商品一覧の画像が重いです。どうすれば速くなりますか。'),
      answer('次の二つが効きます。\n\n1. 画面の外の画像に `loading="lazy"` を付ける\n2. 一覧には縮小版を使う'),
    ]),
    session('old', '古い決済方法の廃止', 200, { isArchived: true, archivedAt: Date.now() - 100 * HOUR }, [
      user('代金引換を廃止する手順を教えてください。'),
      answer('告知、受付の停止、コードの削除の順に進めます。'),
    ]),
  ];
}

function user(content: string): Said {
  return { type: 'user', content };
}

function answer(content: string): Said {
  return { type: 'assistant', content };
}

function tool(toolName: string, toolInput: Record<string, unknown>, toolResult: string, toolIntent: string): Said {
  // Unique within a session as long as it uses each tool once, as "cart" does.
  const toolUseId = `call-${toolName}`;
  return {
    type: 'tool',
    content: toolResult,
    toolName,
    toolUseId,
    toolInput,
    toolResult,
    toolIntent,
    toolStatus: 'completed',
  };
}
