import { type PrimitiveAtom, useAtomValue } from 'jotai';
import { useEffect } from 'react';
import type { Edits } from '@/atoms/edits.ts';
import { store } from '@/atoms/store.ts';
import { reportFailure } from '@/lib/failure.ts';
import { saveNow, saveSoon } from '@/lib/waiting-saves.ts';

interface EditedFieldsOptions<Fields> {
  editsAtom: PrimitiveAtom<Edits<Fields>>;
  /** The stored values. Undefined until they are loaded. */
  stored: Fields | undefined;
  /**
   * Stores the changed fields. `read` are the values that the user saw before the change. Resolves when `stored` is up
   * to date.
   */
  save: (changes: Partial<Fields>, read: Partial<Fields>) => Promise<unknown>;
  failureTitle: string;
}

/**
 * Manages a form whose data other windows and agents can change at the same time. An edited field shows the typed text
 * until the user leaves the field. All other fields show the stored values. Text that cannot be saved stays in the form
 * and is saved later.
 */
export function useEditedFields<Fields extends object>(options: EditedFieldsOptions<Fields>) {
  const { editsAtom, stored, save, failureTitle } = options;
  const { typed } = useAtomValue(editsAtom, { store });
  useEffect(() => () => void finishEditing(editsAtom), [editsAtom]);

  function change(changes: Partial<Fields>): void {
    const edits = store.get(editsAtom);
    const read = { ...select({ ...stored }, (field) => field in changes), ...edits.read };
    store.set(editsAtom, { typed: { ...edits.typed, ...changes }, read });
    saveSoon(editsAtom, saveChanges);
  }

  async function saveChanges(): Promise<void> {
    const { typed, read } = store.get(editsAtom);
    const changes = select(typed, (field) => typed[field] !== read[field]);
    if (Object.keys(changes).length === 0) return;
    store.set(editsAtom, { typed, read: { ...read, ...changes } });
    try {
      await save(changes, read);
    } catch (error) {
      store.set(editsAtom, (edits) => ({ ...edits, read: { ...edits.read, ...read } }));
      reportFailure(failureTitle, error);
      throw error;
    }
  }

  return {
    form: stored && { ...stored, ...typed },
    change,
    /** Call this when a field loses the focus. */
    leave: () => finishEditing(editsAtom),
  };
}

/** Saves the edits, and forgets those that are saved. */
async function finishEditing<Fields extends object>(editsAtom: PrimitiveAtom<Edits<Fields>>): Promise<void> {
  await saveNow(editsAtom);
  store.set(editsAtom, ({ typed, read }) => {
    const isUnsaved = (field: keyof Fields) => typed[field] !== read[field];
    return { typed: select(typed, isUnsaved), read: select(read, isUnsaved) };
  });
}

function select<Fields extends object>(fields: Fields, isWanted: (field: keyof Fields) => boolean): Partial<Fields> {
  const selected: Partial<Fields> = {};
  for (const field in fields) if (isWanted(field)) selected[field] = fields[field];
  return selected;
}
