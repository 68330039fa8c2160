import { isComposing } from '@zorva-agent/ui/lib/composition.ts';
import { useEffect, useEffectEvent, useRef } from 'react';
import { useRegisterModal } from '@/context/modal.tsx';
import { beforePageEnds } from '@/lib/waiting-saves.ts';
import { Button } from './button.tsx';
import { Dialog, DialogContent, DialogFooter, DialogHeader, DialogTitle } from './dialog.tsx';
import { Input } from './input.tsx';

export interface RenameDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  title: string;
  value: string;
  onValueChange: (value: string) => void;
  /** Called only if the value is not blank. The caller must trim the value and close the dialog. */
  onSubmit: () => void;
  placeholder?: string;
}

/** Every way of closing the dialog saves the typed name, except Cancel and Escape. */
export function RenameDialog({
  open,
  onOpenChange,
  title,
  value,
  onValueChange,
  onSubmit,
  placeholder = 'Enter a name...',
}: RenameDialogProps) {
  const input = useRef<HTMLInputElement>(null);
  const isTyped = useRef(false);
  const isBlank = !value.trim();
  useRegisterModal(open, finish);
  const finishAtEnd = useEffectEvent(finish);
  useEffect(() => (open ? beforePageEnds(() => finishAtEnd()) : undefined), [open]);

  /** An unchanged name is not saved, because the real name may have changed in the meantime. */
  function finish() {
    if (isTyped.current && !isBlank) onSubmit();
    else onOpenChange(false);
  }

  useEffect(() => {
    if (!open) return undefined;
    isTyped.current = false;
    // Waits until the menu that opened the dialog has returned the focus to its trigger.
    const timer = setTimeout(() => input.current?.focus());
    return () => clearTimeout(timer);
  }, [open]);

  return (
    <Dialog open={open} onOpenChange={finish}>
      <DialogContent
        className="sm:max-w-[400px]"
        aria-describedby={undefined}
        onOpenAutoFocus={(event) => event.preventDefault()}
        onEscapeKeyDown={(event) => {
          event.preventDefault();
          if (!isComposing(event)) onOpenChange(false);
        }}
      >
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
        </DialogHeader>
        <Input
          ref={input}
          aria-label={title}
          value={value}
          placeholder={placeholder}
          onChange={(event) => {
            isTyped.current = true;
            onValueChange(event.target.value);
          }}
          onKeyDown={(event) => {
            if (isComposing(event) || event.key !== 'Enter') return;
            // Without this, the same key press would also press the element that gets the focus back.
            event.preventDefault();
            if (!isBlank) finish();
          }}
        />
        <DialogFooter>
          <Button variant="outline" onClick={() => onOpenChange(false)}>
            Cancel
          </Button>
          <Button disabled={isBlank} onClick={finish}>
            Save
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
