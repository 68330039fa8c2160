import { isComposing } from '@zorva-agent/ui/lib/composition.ts';
import { useEffect, useRef } from 'react';
import { useRegisterModal } from '@/context/modal.tsx';
import { Button } from './button.tsx';
import { Dialog, DialogContent, DialogFooter, DialogHeader, DialogTitle } from './dialog.tsx';
import { Input } from './input.tsx';

export interface RenameDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  title: string;
  value: string;
  onValueChange: (value: string) => void;
  /** Only for a value that is not blank. The caller trims it and closes the dialog. */
  onSubmit: () => void;
  placeholder?: string;
}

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
  const isBlank = !value.trim();
  useRegisterModal(open, () => onOpenChange(false));

  useEffect(() => {
    if (!open) return undefined;
    // After the menu that opened the dialog has given the focus back to its trigger.
    const timer = setTimeout(() => input.current?.focus());
    return () => clearTimeout(timer);
  }, [open]);

  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent
        className="sm:max-w-[400px]"
        aria-describedby={undefined}
        onOpenAutoFocus={(event) => event.preventDefault()}
      >
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
        </DialogHeader>
        <Input
          ref={input}
          aria-label={title}
          value={value}
          placeholder={placeholder}
          onChange={(event) => onValueChange(event.target.value)}
          onKeyDown={(event) => {
            if (isComposing(event) || event.key !== 'Enter') return;
            // Or the key would also press what gets the focus back.
            event.preventDefault();
            if (!isBlank) onSubmit();
          }}
        />
        <DialogFooter>
          <Button variant="outline" onClick={() => onOpenChange(false)}>
            Cancel
          </Button>
          <Button disabled={isBlank} onClick={() => onSubmit()}>
            Save
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
