import { useEffect, useId, type RefObject } from 'react';
import { toast } from 'sonner';
import { sendSessionCommand } from '@/atoms/session-commands.ts';
import { useWindowEvent } from '@/lib/window-events.ts';
import { addFiles } from './attachments.ts';
import type { FreeFormInputProps } from './composer-props.ts';
import { stateAt } from './field/pieces.ts';
import type { RichTextInputHandle } from './rich-text-input.tsx';

/** The ids of the composers in this window. The topmost composer is last. */
const composers: string[] = [];

/**
 * Handles the events by which other parts of the page focus a composer, paste files into it or accept a plan. An event
 * without a session's id is for the topmost composer.
 */
export function useComposerEvents(
  draftId: string,
  field: RefObject<RichTextInputHandle | null>,
  { sessionId, compactMode, disabled, permissionMode, onPermissionModeChange, onSubmit }: FreeFormInputProps,
): void {
  const id = useId();
  useEffect(() => {
    if (compactMode) composers.push(id);
    else composers.unshift(id);
    return () => void composers.splice(composers.indexOf(id), 1);
  }, [id, compactMode]);

  const isMeant = (named?: string) => (named ? named === sessionId : composers.at(-1) === id);

  function acceptPlan(): void {
    if (permissionMode === 'safe') onPermissionModeChange?.('allow-all');
    field.current?.focus(); // the button with the focus is about to disappear
  }

  useWindowEvent('zorva:focus-input', (detail) => {
    if (isMeant(detail?.sessionId)) field.current?.focus();
  });

  useWindowEvent('zorva:insert-text', ({ text }) => {
    if (!isMeant() || disabled || !text) return;
    field.current?.finishWord();
    field.current?.replace(stateAt(text));
    field.current?.focus();
  });

  useWindowEvent('zorva:paste-files', ({ files }) => {
    if (!isMeant() || disabled) return;
    void addFiles(draftId, files, { arePasted: true });
    field.current?.focus();
  });

  useWindowEvent('zorva:approve-plan', ({ sessionId: named, text }) => {
    if (!isMeant(named)) return;
    if (!text) return void toast.error('No details provided');
    acceptPlan();
    void onSubmit(text);
  });

  // The main process runs the plan after the compaction, so that the plan runs even if this window has been closed by
  // then.
  useWindowEvent('zorva:approve-plan-with-compact', async ({ sessionId: named, planPath = '' }) => {
    if (!isMeant(named) || !sessionId) return;
    acceptPlan();
    if (!(await sendSessionCommand(sessionId, { type: 'setPendingPlanExecution', planPath }))) return;
    if ((await onSubmit('/compact')) === false)
      await sendSessionCommand(sessionId, { type: 'clearPendingPlanExecution' });
  });
}
