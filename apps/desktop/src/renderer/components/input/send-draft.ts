import { parseMentions } from '@zorva-agent/shared/mentions';
import { toast } from 'sonner';
import { draftAtomFamily, restoreDraft, takeDraft } from '@/atoms/drafts.ts';
import { store } from '@/atoms/store.ts';
import type { FreeFormInputProps } from './composer-props.ts';
import { stateAt } from './field/pieces.ts';
import type { RichTextInputHandle } from './rich-text-input.tsx';
import { forgetTyping } from './typing-report.ts';
import { succeeds, type SourceSelection } from './use-source-selection.ts';

/**
 * Sends a draft. The draft leaves the composer at once, so that it cannot be sent twice. If sending fails, the draft is
 * put back.
 */
export async function sendDraft(
  draftId: string,
  field: RichTextInputHandle | null,
  sources: SourceSelection,
  { skills = [], onSubmit }: Pick<FreeFormInputProps, 'skills' | 'onSubmit'>,
): Promise<void> {
  field?.finishWord();
  const { text, attachments } = store.get(draftAtomFamily(draftId));
  if (!text.trim() && attachments.length === 0) return;
  forgetTyping();
  const draft = takeDraft(draftId);
  field?.replace(stateAt(''));

  // Waits until the session's sources are up to date, because the agent needs them for the message.
  const own = sources.selectMentioned(text);
  const update = own ?? sources.getPending();
  if (update && !(await update)) {
    toast.error(
      own ? 'ソースの反映に失敗しました。ソースなしで送信を続行します。' : 'ソース設定の反映でエラーがありました。',
    );
  }

  const known = skills.map(({ slug }) => slug);
  const send = () =>
    onSubmit(text.trim(), unlessEmpty(attachments), unlessEmpty(parseMentions(text, known, []).skills));
  if (!(await succeeds(send, 'Failed to send:'))) restoreDraft(draftId, draft);
}

function unlessEmpty<Item>(items: Item[]): Item[] | undefined {
  return items.length > 0 ? items : undefined;
}
