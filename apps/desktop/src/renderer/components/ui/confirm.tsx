import { atom, getDefaultStore, useAtomValue } from 'jotai';
import type { ReactNode } from 'react';
import { useRegisterModal } from '@/context/modal.tsx';
import { Button } from './button.tsx';
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from './dialog.tsx';

interface ConfirmOptions {
  title: string;
  description?: string;
  /** Stands between the description and the buttons. */
  details?: ReactNode;
  confirmLabel?: string;
  isDestructive?: boolean;
  /** It only tells something, and has no button to decline. */
  isNotice?: boolean;
}

interface Question extends ConfirmOptions {
  id: number;
  answer: (isConfirmed: boolean) => void;
}

const questionsAtom = atom<Question[]>([]);
let lastId = 0;

/** Asks in a dialog. Every way of closing it but its confirming button means no. Questions wait their turn. */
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

/** Tells something in a dialog, which the user has to close. */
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
        // Above what covers the whole window, which may be what asks.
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
