import type { LabelConfig } from '@zorva-agent/core';
import { isComposing } from '@zorva-agent/ui/lib/composition.ts';
import { Trash2 } from 'lucide-react';
import { lazy, Suspense, useRef, type ReactElement, type SyntheticEvent } from 'react';
import { Popover, PopoverContent, PopoverTrigger } from '@/components/ui/popover.tsx';
import { returnToComposer } from '@/lib/window-events.ts';
import { LabelValueField, type ValueEditorProps } from './label-value-field.tsx';

const LabelDateEditor = lazy(async () => ({ default: (await import('./label-date-editor.tsx')).LabelDateEditor }));

export interface LabelValuePopoverProps {
  label: LabelConfig;
  value?: string;
  /** Receives undefined if the user has cleared the value. */
  onValueChange?: (value: string | undefined) => void;
  onRemove?: () => void;
  open: boolean;
  onOpenChange: (isOpen: boolean) => void;
  /** The element that opens the popover. */
  children: ReactElement;
}

/**
 * Lets the user edit a label's value or remove the label. If the user closes the popover without a change, nothing is
 * saved.
 */
export function LabelValuePopover({
  label,
  value,
  onValueChange,
  onRemove,
  open,
  onOpenChange,
  children,
}: LabelValuePopoverProps) {
  const unreported = useRef<string | null>(null);

  const commit = () => {
    const edited = unreported.current;
    unreported.current = null;
    if (edited !== null && edited !== (value ?? '')) onValueChange?.(edited || undefined);
  };
  const changeOpen = (isOpen: boolean) => {
    commit(); // a field that is removed from the page sends no blur event
    onOpenChange(isOpen);
  };
  const editor: ValueEditorProps = {
    label,
    value,
    onEdit: (edited) => (unreported.current = edited),
    onCommit: commit,
    onDone: () => changeOpen(false),
  };

  return (
    <Popover open={open} onOpenChange={changeOpen}>
      <PopoverTrigger asChild>{children}</PopoverTrigger>
      <PopoverContent
        aria-label={label.name}
        side="top"
        align="start"
        sideOffset={6}
        collisionPadding={12}
        className="w-[224px] p-0"
        onOpenAutoFocus={(event) => event.preventDefault()}
        onCloseAutoFocus={returnToComposer}
        onEscapeKeyDown={(event) => {
          if (isComposing(event)) event.preventDefault();
          else unreported.current = null;
        }}
        onContextMenu={keepInside}
      >
        {label.valueType && (
          <div className="border-b border-foreground/6 p-1">
            {label.valueType === 'date' ? (
              <Suspense fallback={<div className="h-7" />}>
                <LabelDateEditor {...editor} />
              </Suspense>
            ) : (
              <TextEditor {...editor} />
            )}
          </div>
        )}
        <div className="p-1">
          <button
            type="button"
            autoFocus={!label.valueType}
            className="flex h-7 w-full items-center gap-2 rounded-[6px] px-2 text-sm text-destructive outline-none hover:bg-foreground/5 focus-visible:bg-foreground/5"
            onClick={() => {
              unreported.current = null;
              onRemove?.();
              onOpenChange(false);
            }}
          >
            <Trash2 className="size-3.5" />
            Remove
          </button>
        </div>
      </PopoverContent>
    </Popover>
  );
}

function TextEditor({ label, value, onEdit, onCommit, onDone }: ValueEditorProps) {
  const isNumber = label.valueType === 'number';
  return (
    <LabelValueField
      aria-label={label.name}
      {...(isNumber ? { type: 'number', step: 'any' } : { type: 'text' })}
      placeholder={isNumber ? 'Enter number...' : 'Enter value...'}
      defaultValue={value}
      onChange={(event) => onEdit(event.target.value.trim())}
      onBlur={onCommit}
      keys={{ Enter: onDone }}
    />
  );
}

/**
 * React passes events from the popover on to the elements around its trigger. This stops them, because they are not
 * meant for those elements.
 */
function keepInside(event: SyntheticEvent): void {
  event.stopPropagation();
}
