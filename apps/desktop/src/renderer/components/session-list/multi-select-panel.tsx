/*
 * Fills the chat area with a summary of the selection and buttons for acting on all of it.
 * `useBatch` provides the count, the shared status and labels, and the operations, so the panel
 * works on the same data as the context menu for several sessions. Status and label open a
 * dropdown, while archiving runs directly on click.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { useAtomValue } from 'jotai';
import { Archive, CircleCheck, Tag } from 'lucide-react';
import type { ReactNode } from 'react';
import { labelsAtom } from '@/atoms/workspace-data.ts';
import { LabelMenuItems, StatusMenuItems } from '@/components/entities/menu-items.tsx';
import { Button } from '@/components/ui/button.tsx';
import { Kbd, KbdGroup } from '@/components/ui/kbd.tsx';
import { DropdownMenu, DropdownMenuTrigger, StyledDropdownMenuContent } from '@/components/ui/styled-dropdown.tsx';
import { isMac } from '@/lib/platform.ts';
import { useBatch } from './use-batch.ts';

/**
 * Shared by the menu triggers and the archive button so that they look alike. `as const` keeps the
 * literal types; as plain strings, the values would not fit props that accept only certain names.
 */
const BUTTON = { variant: 'ghost', size: 'sm', className: 'shadow-minimal' } as const;

/** Replaces the chat while several sessions are selected. */
export function MultiSelectPanel({ className }: { className?: string }) {
  const batch = useBatch();
  // Read here to leave out the label button when the workspace has no labels, since its menu would
  // be empty.
  const labels = useAtomValue(labelsAtom);
  // The count appears twice on purpose. The large number is hidden from screen readers, and the
  // heading is a polite live region, so a change of the selection is announced once and without
  // interrupting.
  return (
    <div className={cn('flex h-full flex-1 flex-col items-center justify-center gap-3 p-8 select-none', className)}>
      <div
        aria-hidden
        className="flex size-16 items-center justify-center rounded-full bg-accent/10 text-2xl font-semibold text-accent tabular-nums"
      >
        {batch.count}
      </div>
      <h2 aria-live="polite" className="text-base font-medium">
        {batch.count}件のセッションを選択中
      </h2>
      <div className="flex flex-col items-center gap-2 text-xs text-muted-foreground">
        <p>
          <ClickWith modifier={isMac ? '⌘' : 'Ctrl'} /> で切替、 <ClickWith modifier="⇧" /> で範囲選択
        </p>
        <p>
          <Kbd>Esc</Kbd> で選択を解除
        </p>
      </div>
      <div className="mt-4 flex flex-wrap justify-center gap-2">
        <MenuButton menu={<StatusMenuItems activeStateId={batch.activeStatusId} onSelect={batch.setStatus} />}>
          <CircleCheck />
          ステータス変更
        </MenuButton>
        {labels.length > 0 && (
          <MenuButton
            menu={
              <LabelMenuItems labels={labels} appliedLabelIds={batch.appliedLabelIds} onToggle={batch.toggleLabel} />
            }
          >
            <Tag />
            ラベル設定
          </MenuButton>
        )}
        <Button {...BUTTON} onClick={batch.archive}>
          <Archive />
          アーカイブ
        </Button>
      </div>
    </div>
  );
}

/**
 * Draws a modifier key and "Click" as one group, such as ⌘ and Click on a Mac.
 */
function ClickWith({ modifier }: { modifier: string }) {
  return (
    <KbdGroup>
      <Kbd>{modifier}</Kbd>
      <Kbd>Click</Kbd>
    </KbdGroup>
  );
}

/**
 * `asChild` makes the button itself the trigger, which avoids one button nested inside another.
 * The menu arrives as a ready element, so this component needs to know nothing about statuses or
 * labels.
 */
function MenuButton({ menu, children }: { menu: ReactNode; children: ReactNode }) {
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button {...BUTTON}>{children}</Button>
      </DropdownMenuTrigger>
      <StyledDropdownMenuContent align="center">{menu}</StyledDropdownMenuContent>
    </DropdownMenu>
  );
}
