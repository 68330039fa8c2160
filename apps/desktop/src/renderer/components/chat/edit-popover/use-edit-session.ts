import { useRef, useState } from 'react';
import { sendMessage } from '@/atoms/send-message.ts';
import { createSession } from '@/atoms/session-commands.ts';
import { windowWorkspaceIdAtom } from '@/atoms/sessions.ts';
import { store } from '@/atoms/store.ts';
import { reportFailure } from '@/lib/failure.ts';
import { navigate, routes } from '@/lib/navigate.ts';
import type { FileAttachment, PermissionMode } from '../../../../shared/types.ts';
import { buildEditPrompt, type EditConfig } from './edit-contexts.ts';

export interface EditSessionOptions extends Pick<
  EditConfig,
  'context' | 'model' | 'systemPromptPreset' | 'inlineExecution'
> {
  permissionMode?: PermissionMode;
  /** "none", "user_default" for the workspace's own folder, or an absolute path. */
  workingDirectory?: string;
}

/** No session has this id, so the chat is empty. */
const NO_SESSION = 'pending';

/**
 * Creates the session for an edit when the user sends the first message. It is either a hidden session inside the
 * popover, or a normal session that the window opens.
 */
export function useEditSession(options: EditSessionOptions, onLeave: () => void) {
  const [sessionId, setSessionId] = useState(NO_SESSION);
  const creation = useRef<Promise<string>>(null);

  async function send(text: string, attachments?: FileAttachment[]): Promise<boolean> {
    let id: string;
    try {
      id = await (creation.current ??= createEditSession(options));
    } catch (error) {
      creation.current = null;
      reportFailure('セッションを作成できませんでした', error);
      return false;
    }
    if (options.inlineExecution) setSessionId(id);
    const { prompt, badges } = buildEditPrompt(options.context, text);
    const isSent = await sendMessage(id, prompt, attachments, undefined, badges);
    if (options.inlineExecution) return isSent;
    if (!isSent) {
      reportFailure(
        'メッセージを送信できませんでした',
        new Error('入力した内容は残っています。もう一度お試しください。'),
      );
      return false;
    }
    onLeave();
    navigate(routes.view.allSessions(id));
    return true;
  }

  return { sessionId, send };
}

async function createEditSession(options: EditSessionOptions): Promise<string> {
  const { model, systemPromptPreset, permissionMode = 'allow-all', workingDirectory = 'none' } = options;
  const workspaceId = store.get(windowWorkspaceIdAtom);
  if (!workspaceId) throw new Error('ワークスペースが開かれていません。');
  const agent = options.inlineExecution
    ? { model: model ?? 'haiku', systemPromptPreset: systemPromptPreset ?? 'mini', hidden: true }
    : { model, systemPromptPreset };
  return (await createSession(workspaceId, { ...agent, permissionMode, workingDirectory })).id;
}
