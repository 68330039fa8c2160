import { atom, getDefaultStore, useAtomValue } from 'jotai';
import type { ReactNode } from 'react';
import { useRegisterModal } from '@/context/modal.tsx';
import { Button } from './button.tsx';
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from './dialog.tsx';

interface ConfirmOptions {
  title: string;
  description?: string;
  /** Shown between the description and the buttons. */
  details?: ReactNode;
  confirmLabel?: string;
  isDestructive?: boolean;
  /** Set if the dialog only shows a message. It then has no button for cancelling. */
  isNotice?: boolean;
}

interface Question extends ConfirmOptions {
  id: number;
  answer: (isConfirmed: boolean) => void;
}

const questionsAtom = atom<Question[]>([]);
let lastId = 0;

/**
 * Asks the user in a dialog. Only the confirming button resolves to true. Several questions are asked one after the
 * other.
 */
export function confirm(options: ConfirmOptions): Promise<boolean> {
  const store = getDefaultStore();
  const id = ++lastId;
  return new Promise((resolve) => {
    const answer = (isConfirmed: boolean) => {
      store.set(questionsAtom, (questions) => questions.filter((question) => question.id !== id));
      resolve(isConfirmed);
    };
    store.set(questionsAtom, (questions) => [...questions, { ...options, id, answer }]);
  });
}

/** Shows a message in a dialog that the user has to close. */
export async function notify(title: string): Promise<void> {
  await confirm({ title, isNotice: true });
}

export function ConfirmHost() {
  const [question] = useAtomValue(questionsAtom, { store: getDefaultStore() });
  return question ? <ConfirmDialog key={question.id} {...question} /> : null;
}

function ConfirmDialog({
  title,
  description,
  details,
  confirmLabel = 'OK',
  isDestructive,
  isNotice,
  answer,
}: Question) {
  const decline = () => answer(false);
  useRegisterModal(true, decline, 1);
  return (
    <Dialog open onOpenChange={decline}>
      <DialogContent
        role="alertdialog"
        showCloseButton={false}
        // Places the dialog above all overlays that cover the window, because the question may come from one of them.
        overlayClassName="z-floating-backdrop"
        className="z-floating-menu sm:max-w-[420px]"
        {...(!description && { 'aria-describedby': undefined })}
      >
        <DialogHeader>
          <DialogTitle className="text-base wrap-anywhere">{title}</DialogTitle>
          {description && (
            <DialogDescription className="wrap-anywhere whitespace-pre-line">{description}</DialogDescription>
          )}
        </DialogHeader>
        {details}
        <DialogFooter>
          {!isNotice && (
            <Button variant="outline" onClick={decline}>
              キャンセル
            </Button>
          )}
          <Button variant={isDestructive ? 'destructive' : 'default'} onClick={() => answer(true)}>
            {confirmLabel}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
