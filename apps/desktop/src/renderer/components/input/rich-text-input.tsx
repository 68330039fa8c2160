import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { isComposing } from '@zorva-agent/ui/lib/composition.ts';
import { useEffectEvent, useImperativeHandle, useLayoutEffect, useRef, useState } from 'react';
import type { ClipboardEvent, ComponentProps, KeyboardEvent, Ref } from 'react';
import { createPortal } from 'react-dom';
import { describeMention, findMentions } from '@/lib/mentions.ts';
import type { LoadedSkill, LoadedSource } from '../../../shared/types.ts';
import type { ChipSlot } from './field/content.ts';
import { FieldEditor, type Edit } from './field/field-editor.ts';
import { stateAt, type FieldState, type Span } from './field/pieces.ts';
import { RotatingPlaceholder } from './field/rotating-placeholder.tsx';
import { MentionBadge } from './mention-badge.tsx';

export const LONG_TEXT_LINE_THRESHOLD = 100;

export interface RichTextInputHandle {
  /** Gives the field the focus, and puts the caret back where it was. */
  focus(): void;
  blur(): void;
  /** Changes the text and the caret, as one step in the undo history. */
  replace(state: FieldState): void;
  /** Ends a composition of the input method. The unfinished word stays in the text. */
  finishWord(): void;
  getBoundingClientRect(): DOMRect;
  getCaretRect(): DOMRect | null;
  readonly value: string;
  readonly selection: Span;
  readonly element: HTMLElement | null;
}

interface RichTextInputProps extends Omit<ComponentProps<'div'>, 'ref' | 'onChange' | 'onInput'> {
  ref?: Ref<RichTextInputHandle>;
  /** Plain text, in which mentions are written in brackets. */
  value: string;
  onChange(value: string): void;
  /** Called after `onChange`, if the user has changed the text. */
  onInput?(edit: Edit): void;
  /** Receives the text with the unfinished word of a composition. Receives null when the word is finished. */
  onComposing?(composed: FieldState | null): void;
  /** The first position of the caret. `onLeave` reports the last one when the field is removed. */
  initialCaret?: number;
  onLeave?(caret: number): void;
  placeholder?: string | readonly string[];
  skills?: readonly LoadedSkill[];
  sources?: readonly LoadedSource[];
  workspaceId?: string;
  disabled?: boolean;
  /** Does not receive keys that the input method handles. */
  onKeyDown?(event: KeyboardEvent): void;
  onFilesPaste?(files: File[]): void;
  onLongTextPaste?(text: string): void;
}

/** A field for plain text that shows its mentions as chips. */
export function RichTextInput(props: RichTextInputProps) {
  const { ref, value, onChange, onInput, onComposing, initialCaret, onLeave, ...others } = props;
  const { onKeyDown, onFilesPaste, onLongTextPaste, ...rest } = others;
  const { placeholder, skills = [], sources = [], workspaceId, disabled = false, className, ...attributes } = rest;
  const element = useRef<HTMLDivElement>(null);
  const editor = useRef<FieldEditor>(null);
  const [slots, setSlots] = useState<ChipSlot[]>([]);
  const [hasComposition, setHasComposition] = useState(false);
  const placeholders = [placeholder || 'Type a message...'].flat();

  const latest = useEffectEvent(() => ({
    value,
    initialCaret,
    skills,
    sources,
    onChange,
    onInput,
    onComposing,
    onLeave,
  }));
  useLayoutEffect(() => {
    if (!element.current) return;
    const first = latest();
    const caret = Math.min(first.initialCaret ?? Infinity, first.value.length);
    const created = new FieldEditor(element.current, stateAt(first.value, caret), {
      findMentions: (text) => findMentions(text, latest().skills, latest().sources),
      onChange: (text) => latest().onChange(text),
      onEdit: (edit) => latest().onInput?.(edit),
      onChips: setSlots,
      onComposing(composed) {
        setHasComposition(composed !== null);
        latest().onComposing?.(composed);
      },
    });
    editor.current = created;
    created.start();
    return () => {
      created.dispose();
      latest().onLeave?.(created.selection.end);
    };
  }, []);

  const known = [...skills.map(({ slug }) => slug), '', ...sources.map(({ config }) => config.slug)].join();
  useLayoutEffect(() => editor.current?.show(value), [value, known]);
  useLayoutEffect(() => editor.current?.revealCaret(), [slots]);

  useImperativeHandle(
    ref,
    () => ({
      focus: () => editor.current?.focus(),
      blur: () => element.current?.blur(),
      replace: (state) => editor.current?.replace(state),
      finishWord: () => editor.current?.finishWord(),
      getBoundingClientRect: () => element.current?.getBoundingClientRect() ?? new DOMRect(),
      getCaretRect: () => editor.current?.getCaretRect() ?? null,
      get value() {
        return editor.current?.value ?? '';
      },
      get selection() {
        return editor.current?.selection ?? { start: 0, end: 0 };
      },
      get element() {
        return element.current;
      },
    }),
    [],
  );

  function handleKeyDown(event: KeyboardEvent) {
    if (isComposing(event) || !editor.current || editor.current.isComposing) return;
    onKeyDown?.(event);
    if (!event.isDefaultPrevented() && editByKey(editor.current, event)) event.preventDefault();
  }

  function handlePaste(event: ClipboardEvent) {
    event.preventDefault();
    if (disabled) return;
    const { files, types } = event.clipboardData;
    const hasFiles = files.length > 0 && onFilesPaste !== undefined;
    if (hasFiles) onFilesPaste([...files]);
    // Text from a web page or a table comes with HTML, and often with an image, so the text is pasted too. If files
    // were copied, the text only contains their paths, so it is not pasted.
    const text = !hasFiles || types.includes('text/html') ? event.clipboardData.getData('text/plain') : '';
    if (onLongTextPaste && text.split('\n').length > LONG_TEXT_LINE_THRESHOLD) onLongTextPaste(text);
    else if (text) editor.current?.insert(text);
  }

  const look = cn('text-[14px] leading-normal', className);
  return (
    <div className="relative">
      <div
        {...attributes}
        ref={element}
        role="textbox"
        aria-multiline
        aria-disabled={disabled}
        aria-placeholder={placeholders[0]}
        contentEditable={disabled ? false : 'plaintext-only'}
        tabIndex={disabled ? -1 : 0}
        onKeyDown={handleKeyDown}
        onPaste={handlePaste}
        className={cn(
          'min-h-[1.5lh] overflow-y-auto whitespace-pre-wrap wrap-anywhere outline-none select-text aria-disabled:cursor-not-allowed aria-disabled:opacity-50',
          look,
        )}
      />
      {value === '' && !hasComposition && <RotatingPlaceholder placeholders={placeholders} className={look} />}
      {slots.map(({ element: slot, mention }) => {
        const { filePath, ...described } = describeMention(mention, skills, sources);
        return createPortal(
          <MentionBadge
            {...described}
            type={mention.type}
            title={filePath}
            workspaceId={workspaceId}
            className="group-data-selected/mention:bg-accent/40 **:selection:bg-transparent"
          />,
          slot,
        );
      })}
    </div>
  );
}

/**
 * Handles undo, redo, and the arrow keys beside a chip. Returns false for all other keys, which the browser then
 * handles.
 */
function editByKey(editor: FieldEditor, { key, ctrlKey, metaKey, shiftKey, altKey }: KeyboardEvent): boolean {
  if (altKey) return false;
  if (ctrlKey || metaKey) {
    const letter = key.toLowerCase();
    if (letter !== 'z' && !(letter === 'y' && ctrlKey)) return false;
    editor.travel(letter === 'y' || shiftKey ? 'redo' : 'undo');
    return true;
  }
  if (key !== 'ArrowLeft' && key !== 'ArrowRight') return false;
  return editor.stepOver(key === 'ArrowLeft' ? 'before' : 'after', shiftKey);
}
