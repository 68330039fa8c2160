/*
 * Draws the composer of one draft: the field, its attachments, an inline menu and the toolbar.
 * Text and attachments live in atoms keyed by the draft's id, so the field writes each new value
 * there and gets it back as its own value. An edit goes first to the source selection, then
 * through automatic correction, then to the menu. A key in the field is offered to the permission
 * mode, the menu and the send key in that order, and then bubbles to the form's handler unless it
 * was stopped. The carets are kept at module level and so outlast the component.
 */
import { nextPermissionMode } from '@zorva-agent/shared/permissions/modes';
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { useAtomValue } from 'jotai';
import { useImperativeHandle, useMemo, useRef, useState, type KeyboardEvent, type SyntheticEvent } from 'react';
import { draftAtomFamily, removeAttachment, setDraftText } from '@/atoms/drafts.ts';
import { hasOpenOverlay } from '@/lib/overlay-detection.ts';
import { AttachmentPreview } from './attachment-preview.tsx';
import { addFiles, addLongText, filesBeingReadAtomFamily, pickFiles } from './attachments.ts';
import type { FreeFormInputProps } from './composer-props.ts';
import type { Edit } from './field/field-editor.ts';
import { replaceSpan, type FieldState } from './field/pieces.ts';
import { inputSettingsAtom } from './input-settings.ts';
import { InlineMenuList } from './menus/inline-menu-list.tsx';
import { useComposerMenus } from './menus/use-composer-menus.ts';
import { DEFAULT_PLACEHOLDERS, shuffled } from './placeholders.ts';
import { RichTextInput, type RichTextInputHandle } from './rich-text-input.tsx';
import { sendDraft } from './send-draft.ts';
import { ComposerToolbar } from './toolbar/composer-toolbar.tsx';
import { reportTyping, useTypingEnd } from './typing-report.ts';
import { correctEdit, isSendKey } from './typing.ts';
import { useComposerEvents } from './use-composer-events.ts';
import { useFileDrop } from './use-file-drop.ts';
import { useSourceSelection } from './use-source-selection.ts';

/** The last position of the caret in each draft. */
const carets = new Map<string, number>();

/** The composer for one draft. Use the draft's id as its React key, so that each draft gets a new composer. */
export function FreeFormInput(props: FreeFormInputProps) {
  const { inputRef, placeholder = DEFAULT_PLACEHOLDERS, disabled, disableSend, compactMode, unstyled } = props;
  const draftId = props.draftId ?? props.sessionId ?? '';
  const { text, attachments } = useAtomValue(draftAtomFamily(draftId));
  const loadingCount = useAtomValue(filesBeingReadAtomFamily(draftId));
  const settings = useAtomValue(inputSettingsAtom);
  // Accepts one text or a list. The memo keeps the shuffled order while the prop is identical. A
  // caller that builds a new list for each render gets a new order each time.
  const placeholders = useMemo(() => shuffled([placeholder].flat()), [placeholder]);
  const field = useRef<RichTextInputHandle>(null);
  const isWalkingBack = useRef(false);
  const [isComposing, setIsComposing] = useState(false);
  const sources = useSourceSelection(props);
  const menu = useComposerMenus(field, sources, props, handleLateEnter, isComposing);
  const { isDraggingOver, dropProps } = useFileDrop((files) => {
    // A drop on a disabled composer adds nothing. Otherwise the field gets the focus at once,
    // without waiting until the files have been added.
    if (disabled) return;
    void addFiles(draftId, files);
    focusField();
  });
  useComposerEvents(draftId, field, props);
  useTypingEnd(draftId);
  // Without a dependency list this runs again after each render, so the caller's ref follows the
  // current handle of the field.
  useImperativeHandle<RichTextInputHandle | null, RichTextInputHandle | null>(inputRef, () => field.current);

  const focusField = () => field.current?.focus();

  function submit(event: SyntheticEvent) {
    event.preventDefault();
    // The default is prevented before this check, so a send key has no effect at all while sending
    // is disabled: it does not insert a line break instead.
    if (disabled || disableSend) return;
    void sendDraft(draftId, field.current, sources, props);
    menu.reset();
    if (event.type === 'submit') focusField(); // because the clicked button has the focus
  }

  function handleComposing(composed: FieldState | null) {
    // The field editor reports no new value during a composition, so the draft's text may still be
    // empty. This flag lets the toolbar offer sending anyway, and the menu gets the unfinished
    // word directly.
    setIsComposing(composed !== null);
    if (composed) menu.handleEdit(composed.value, composed.selection.end);
  }

  function handleEdit(edit: Edit) {
    sources.followEdit(edit.previous, edit.value);
    const corrected = correctEdit(edit, settings.autoCapitalisation);
    if (corrected) field.current?.replace(corrected);
    // After an undo or redo, or an edit made while the field lacks the focus, the menu closes
    // instead of searching. Otherwise it needs the corrected text and caret together, because the
    // edit's own caret belongs to the uncorrected text.
    if (edit.isFromHistory || document.activeElement !== field.current?.element) menu.close();
    else menu.handleEdit(corrected?.value ?? edit.value, corrected?.selection.end ?? edit.caret);
  }

  /**
   * Handles an Enter that was meant to choose a row of a menu, but the menu was still searching and then found no row.
   * The Enter then has its usual effect: it sends the message or inserts a line break.
   */
  function handleLateEnter(event: KeyboardEvent) {
    if (isSendKey(event, settings.sendMessageKey)) submit(event);
    else if (field.current) field.current.replace(replaceSpan(field.current.value, field.current.selection, '\n'));
  }

  /**
   * Remembers whether Shift+Tab has just moved the focus from the toolbar to the field. The next Shift+Tab then moves
   * the focus further. In all other cases, Shift+Tab changes the permission mode.
   */
  function noteWalk({ key, shiftKey, target }: KeyboardEvent) {
    // Shift is skipped because its own keydown comes before that of Tab and would clear the flag.
    // The form sees a key after the field does, so handleKeyDown still reads the flag left by the
    // previous key.
    if (key !== 'Shift') isWalkingBack.current = key === 'Tab' && shiftKey && target !== field.current?.element;
  }

  function handleKeyDown(event: KeyboardEvent) {
    if (event.key === 'Tab' && event.shiftKey && props.onPermissionModeChange && !isWalkingBack.current) {
      event.preventDefault();
      event.stopPropagation();
      // The default is already prevented here, so holding the keys changes the mode only once and
      // still does not move the focus.
      if (event.repeat) return;
      return props.onPermissionModeChange(nextPermissionMode(props.permissionMode ?? 'ask', props.enabledModes));
    }
    // The menu comes before the send key and Escape, so a key that it uses neither sends the
    // message nor takes the focus from the field.
    if (menu.handleKeyDown(event)) return;
    if (isSendKey(event, settings.sendMessageKey)) submit(event);
    else if (event.key === 'Escape' && !hasOpenOverlay()) field.current?.blur();
  }

  return (
    <form
      data-draft-id={draftId}
      onSubmit={submit}
      onKeyDown={noteWalk}
      onPointerDown={() => (isWalkingBack.current = false)}
      {...dropProps}
      className={cn(
        'rounded-[12px] transition-colors',
        !unstyled && 'bg-background shadow-middle',
        isDraggingOver && 'bg-foreground/5 inset-ring-2 inset-ring-foreground',
      )}
    >
      {menu.open && <InlineMenuList {...menu.open} />}
      <AttachmentPreview
        attachments={attachments}
        loadingCount={loadingCount}
        disabled={disabled}
        onRemove={(index) => removeAttachment(draftId, index)}
      />
      <div hidden={compactMode && props.isProcessing}>
        <RichTextInput
          ref={field}
          aria-label="メッセージ"
          {...menu.fieldProps}
          value={text}
          onChange={(value) => {
            setDraftText(draftId, value);
            reportTyping(draftId, value);
          }}
          onInput={handleEdit}
          onComposing={handleComposing}
          initialCaret={carets.get(draftId)}
          onLeave={(caret) => carets.set(draftId, caret)}
          onKeyDown={handleKeyDown}
          onFilesPaste={(files) => void addFiles(draftId, files, { arePasted: true })}
          onLongTextPaste={(long) => addLongText(draftId, long)}
          onPointerDown={menu.close}
          onBlur={menu.close}
          placeholder={placeholders}
          skills={props.skills}
          sources={props.sources}
          workspaceId={props.workspaceId}
          disabled={disabled}
          spellCheck={settings.spellCheck}
          className={cn('min-h-[88px] px-4 pt-3.5 pb-2', compactMode ? 'max-h-[160px]' : 'max-h-[min(66vh,540px)]')}
        />
      </div>
      <ComposerToolbar
        composer={props}
        attachmentCount={attachments.length}
        canSend={!disabled && !disableSend && (isComposing || text.trim() !== '' || attachments.length > 0)}
        onAttach={() => void pickFiles(draftId, focusField)}
        onSourceToggle={sources.toggle}
      />
    </form>
  );
}
