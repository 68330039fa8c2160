/*
 * Provides the hints for the input field and a helper that puts a list into random order.
 */
import { isMac } from '@/lib/platform.ts';

const modifier = isMac ? '⌘' : 'Ctrl';

export const DEFAULT_PLACEHOLDERS = [
  '今日は何を進めますか？',
  'Shift + Tab で Explore / Execute を切り替えできます',
  '@ でファイル・フォルダ・スキルを指定できます',
  '# でラベルやステータスを付けられます',
  'Shift + Enter で改行できます',
  `${modifier} + B でサイドバーを切り替え`,
  `${modifier} + . でフォーカスモード`,
];

export function shuffled<Item>(items: readonly Item[]): Item[] {
  // Items are drawn from this copy, so the caller's list stays unchanged and no entry is drawn
  // twice.
  const rest = [...items];
  return items.flatMap(() => rest.splice(Math.floor(Math.random() * rest.length), 1));
}
