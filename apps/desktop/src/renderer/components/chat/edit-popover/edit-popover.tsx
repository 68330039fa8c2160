import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { useState, type ComponentProps, type ReactElement } from 'react';
import { popoverDraftId } from '@/atoms/drafts.ts';
import { Button } from '@/components/ui/button.tsx';
import { Popover, PopoverTrigger } from '@/components/ui/popover.tsx';
import { EditPanel, type EditPanelOptions } from './edit-panel.tsx';

export interface EditPopoverProps extends EditPanelOptions {
  /**
   * The element that opens the popover when it is clicked. It must accept a ref and the properties of a button. If a
   * menu opens the popover instead, this can be an invisible element.
   */
  trigger: ReactElement;
  triggerClassName?: string;
  open?: boolean;
  onOpenChange?(open: boolean): void;
  modal?: boolean;
}

/** A small chat in which the user describes a change to a configuration file, and an agent makes it. */
export function EditPopover({ trigger, triggerClassName, open, onOpenChange, modal, ...options }: EditPopoverProps) {
  const [isOwnOpen, setIsOwnOpen] = useState(false);
  // Unsent text is stored under this id, so that it is still there at the next opening.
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
