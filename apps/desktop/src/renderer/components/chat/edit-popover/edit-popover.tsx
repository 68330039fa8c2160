import { useState, type ComponentProps, type ReactElement } from 'react';
import { popoverDraftId } from '@/atoms/drafts.ts';
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { Button } from '@/components/ui/button.tsx';
import { Popover, PopoverTrigger } from '@/components/ui/popover.tsx';
import { EditPanel, type EditPanelOptions } from './edit-panel.tsx';

export interface EditPopoverProps extends EditPanelOptions {
  /** Has to take a ref and further properties. Who opens the popover from a menu gives one that is not seen. */
  trigger: ReactElement;
  triggerClassName?: string;
  open?: boolean;
  onOpenChange?(open: boolean): void;
  modal?: boolean;
}

/** A small chat in which the user says how a configuration file should change, and an agent changes it. */
export function EditPopover({ trigger, triggerClassName, open, onOpenChange, modal, ...options }: EditPopoverProps) {
  const [isOwnOpen, setIsOwnOpen] = useState(false);
  // What was typed and not sent is still there at the next opening.
  const draftId = popoverDraftId(`${options.context.label} ${options.context.filePath}`);
  const isOpen = open ?? isOwnOpen;

  function setOpen(next: boolean) {
    setIsOwnOpen(next);
    onOpenChange?.(next);
  }

  return (
    <Popover open={isOpen} onOpenChange={setOpen} modal={modal}>
      <PopoverTrigger asChild className={triggerClassName}>
        {trigger}
      </PopoverTrigger>
      {isOpen && <EditPanel {...options} draftId={draftId} onClose={() => setOpen(false)} />}
    </Popover>
  );
}

export function EditButton({ className, ...props }: ComponentProps<typeof Button>) {
  return (
    <Button
      variant="ghost"
      size="sm"
      {...props}
      className={cn('h-[32px] text-muted-foreground hover:text-foreground', className)}
    >
      Edit
    </Button>
  );
}
