import type { LabelConfig } from '@zorva-agent/core';
import { isComposing } from '@zorva-agent/ui/lib/composition.ts';
import type { ComponentProps } from 'react';

/** The properties that the popover passes to the editor of a value. */
export interface ValueEditorProps {
  label: LabelConfig;
  value?: string;
  /**
   * Reports the value after each change of the text. The value is empty for an empty text, and null for a text that
   * cannot be stored, such as an unknown date.
   */
  onEdit: (value: string | null) => void;
  /** Saves the value that was reported last. */
  onCommit: () => void;
  /** Saves the value that was reported last, and closes the popover. */
  onDone: () => void;
}

export function LabelValueField({ keys, ...props }: ComponentProps<'input'> & { keys: Record<string, () => void> }) {
  return (
    <input
      autoFocus
      className="h-7 w-full min-w-0 bg-transparent px-2 text-sm outline-none placeholder:text-foreground/40"
      onKeyDown={(event) => {
        const action = isComposing(event) ? undefined : keys[event.key];
        if (!action) return;
        event.preventDefault();
        action();
      }}
      {...props}
    />
  );
}
