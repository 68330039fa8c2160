/*
 * Guards a destructive reset behind a small sum. The outer component owns the dialog shell and
 * registers it as an open modal, while the inner form holds the two numbers and the typed answer.
 * The parent controls visibility through `open`: the code here only reports a confirmation or a
 * cancellation and closes nothing itself.
 */
import { type SubmitEvent, useState } from 'react';
import { Button } from '@/components/ui/button.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '@/components/ui/dialog.tsx';
import { Input } from '@/components/ui/input.tsx';
import { useRegisterModal } from '@/context/modal.tsx';

interface ResetConfirmationDialogProps {
  open: boolean;
  onConfirm: () => void;
  onCancel: () => void;
}

/** Asks before a reset. The user has to solve a small sum first, so that nobody confirms by habit. */
export function ResetConfirmationDialog({ open, onConfirm, onCancel }: ResetConfirmationDialogProps) {
  // Registered with the same `onCancel` as the dialog, so each way of closing ends in the same
  // callback.
  useRegisterModal(open, onCancel);
  return (
    <Dialog open={open} onOpenChange={onCancel}>
      <DialogContent role="alertdialog" showCloseButton={false} className="sm:max-w-[420px]">
        <Question onConfirm={onConfirm} onCancel={onCancel} />
      </DialogContent>
    </Dialog>
  );
}

function Question({ onConfirm, onCancel }: Omit<ResetConfirmationDialogProps, 'open'>) {
  // The initializer function runs once per mount. Without it, typing a digit would re-render the
  // form and draw a new sum.
  const [[first, second]] = useState(() => [drawNumber(), drawNumber()] as const);
  const [answer, setAnswer] = useState('');
  // NFKC turns full-width digits from a Japanese input method into ASCII, so "４２" is accepted for
  // 42. Blank input counts as 0, which cannot match because the smallest sum is 10 + 10 = 20.
  const isRight = Number(answer.normalize('NFKC')) === first + second;

  function submit(event: SubmitEvent) {
    // Prevents the browser from submitting the form itself, which would reload the page.
    event.preventDefault();
    // Checked again here because a form can be submitted without a click on the button.
    if (isRight) onConfirm();
  }

  return (
    <form onSubmit={submit} className="grid gap-4">
      <DialogHeader>
        <DialogTitle>アプリをリセット</DialogTitle>
        <DialogDescription>次のものを削除します。元に戻すことはできません。</DialogDescription>
      </DialogHeader>
      <ul className="list-disc space-y-1 pl-5 text-sm">
        <li>AIの接続と、そのAPIキーやサインイン</li>
        <li>ソースのAPIキーとサインイン</li>
        <li>アプリの設定と、ワークスペースの一覧</li>
      </ul>
      <p className="text-sm text-muted-foreground">会話とファイルは、ワークスペースのフォルダに残ります。</p>
      <label className="grid gap-2 text-sm">
        {`確認のため、${first} + ${second} の答えを入力してください。`}
        <Input
          inputMode="numeric"
          autoComplete="off"
          value={answer}
          onChange={({ target }) => setAnswer(target.value)}
        />
      </label>
      <DialogFooter>
        <Button type="button" variant="outline" onClick={onCancel}>
          キャンセル
        </Button>
        <Button variant="destructive" disabled={!isRight}>
          リセット実行
        </Button>
      </DialogFooter>
    </form>
  );
}

/** Returns a whole number from 10 to 59. */
function drawNumber(): number {
  // `Math.random()` stays below 1, so the floor is 0 to 49. For example, 0.5 gives 10 + 25 = 35.
  return 10 + Math.floor(Math.random() * 50);
}
