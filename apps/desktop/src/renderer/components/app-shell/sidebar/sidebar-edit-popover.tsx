/*
 * Keeps one popover for the whole sidebar, with its state in an atom that is null while it is
 * closed. `openSidebarEdit` fills the atom from outside React with the row and a fixed position,
 * and the component then draws the popover at an invisible anchor there. Closing it empties the
 * atom and gives the focus back to the row.
 */
import type { LabelConfig } from '@zorva-agent/core';
import { findLabelById } from '@zorva-agent/shared/labels';
import { atom, useAtom, useAtomValue } from 'jotai';
import { sidebarRegion } from '@/atoms/layout.ts';
import { store } from '@/atoms/store.ts';
import { labelsAtom } from '@/atoms/workspace-data.ts';
import type { EditContextKey } from '@/components/chat/edit-popover/edit-contexts.ts';
import { WorkspaceEditPopover } from '../workspace-edit-popover.tsx';

interface SidebarEdit {
  key: EditContextKey;
  /** The row whose menu opened the popover. */
  row: HTMLElement;
  labelId?: string;
}

/** The popover's position is stored when it opens, because the agent may remove the row. */
const editAtom = atom<(SidebarEdit & { left: number; top: number }) | null>(null);

/**
 * Undefined while the popover is closed.
 */
export const editedRowIdAtom = atom((get) => get(editAtom)?.row.dataset.rowId);

export function openSidebarEdit(edit: SidebarEdit): void {
  store.set(editAtom, {
    ...edit,
    left: store.get(sidebarRegion.widthAtom) + 20,
    top: edit.row.getBoundingClientRect().top,
  });
}

/** The popover that all menus of the sidebar share. It opens beside the row that was clicked. */
export function SidebarEditPopover() {
  const [edit, setEdit] = useAtom(editAtom);
  const labels = useAtomValue(labelsAtom);
  if (!edit) return null;
  const { key, row, labelId, left, top } = edit;
  const label = labelId ? findLabelById(labels, labelId) : undefined;
  const close = () => {
    setEdit(null);
    // Waits for the next frame, because `setEdit` only schedules the render that removes the
    // popover.
    requestAnimationFrame(() => row.focus());
  };
  return (
    <WorkspaceEditPopover
      editKey={key}
      instructions={label && labelTargetText(key, label)}
      trigger={<span aria-hidden className="pointer-events-none fixed size-0" style={{ left, top }} />}
      open
      onOpenChange={(isOpen) => isOpen || close()}
      modal
      align="start"
    />
  );
}

/**
 * Tells the agent by name and id which label the menu belonged to, because the user's request may
 * only say "this label".
 */
function labelTargetText(key: EditContextKey, { id, name }: LabelConfig): string {
  const meaning =
    key === 'add-label'
      ? 'The new label should be added as a sibling after this label, or as a child if the user specifies.'
      : 'If they refer to "this label" or "this", they mean this specific label.';
  return ` The user right-clicked on the label "${name}" (id: "${id}"). ${meaning}`;
}
