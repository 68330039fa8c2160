import { getSessionMeta } from '@/atoms/sessions.ts';
import { getSessionTitle } from '@/lib/session-title.ts';
import type { ParsedActionRoute, ParsedRoute } from '../../../shared/route-parser.ts';
import { type DeepLinkNavigation, PERMISSION_MODE_CONFIG } from '../../../shared/types.ts';
import { modeOf } from './action-routes.ts';

/** A question that the user must answer before a link runs an action, because any web page can contain such a link. */
export interface LinkQuestion {
  title: string;
  confirmLabel: string;
  isDestructive?: boolean;
  /** The details of the action. Their values come from the link, so show them completely and without formatting. */
  facts: [name: string, value: string][];
}

export function linkAction({ action, actionParams }: DeepLinkNavigation): ParsedRoute | null {
  const { id, ...params } = actionParams ?? {};
  return action ? { type: 'action', name: action, id, params } : null;
}

/**
 * Returns the question for an action, or null if the action is harmless. A harmless action deletes, sends and replaces
 * nothing, and does not change an agent's permissions or prompt.
 */
export function questionFor({ name, id, params }: ParsedActionRoute): LinkQuestion | null {
  const mode = modeOf(params);
  const modeName = mode && `${PERMISSION_MODE_CONFIG[mode].displayName} (${mode})`;
  const meta = id ? getSessionMeta(id) : undefined;
  const session = meta ? getSessionTitle(meta) : id;
  const deletion = { confirmLabel: '削除', isDestructive: true };
  switch (name) {
    case 'delete-session':
      return { ...deletion, title: 'このセッションを削除しますか？', facts: facts({ セッション: session }) };
    case 'delete-source':
      return { ...deletion, title: 'このソースを削除しますか？', facts: facts({ ソース: id }) };
    case 'set-mode':
      return {
        title: '権限モードを変更しますか？',
        confirmLabel: '変更',
        facts: facts({ セッション: session, 権限モード: modeName }),
      };
    case 'copy':
      return params.text
        ? {
            title: 'クリップボードの内容を置き換えますか？',
            confirmLabel: '置き換え',
            facts: facts({ テキスト: params.text }),
          }
        : null;
    case 'new-session': {
      const { input, workdir, systemPrompt, model } = params;
      const isSent = params.send === 'true';
      if (!isSent && !params.mode && !workdir && !systemPrompt) return null;
      return {
        title: isSent ? '新しいセッションでこのメッセージを送信しますか？' : 'この設定でセッションを作成しますか？',
        confirmLabel: isSent ? '送信' : '作成',
        facts: facts({
          権限モード: modeName,
          作業ディレクトリ: workdir,
          システムプロンプト: systemPrompt,
          モデル: model,
          メッセージ: input,
        }),
      };
    }
    default:
      return null;
  }
}

function facts(values: Record<string, string | undefined>): LinkQuestion['facts'] {
  return Object.entries(values).flatMap(([name, value]) => (value ? [[name, value] as const] : []));
}
