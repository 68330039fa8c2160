import { atom, type PrimitiveAtom } from 'jotai';
import { atomFamily } from 'jotai-family';
import { store } from './store.ts';

/** The text that the user has typed into a form. */
export interface Edits<Fields> {
  typed: Partial<Fields>;
  /** The stored values of the edited fields, as they were when the user began to type or after the last save. */
  read: Partial<Fields>;
}

/**
 * Creates the atom for the edits of one form. It must outlive the form's component, so that text that could not be saved
 * is still there when the form opens again.
 */
export const createEditsAtom = <Fields>() => atom<Edits<Fields>>({ typed: {}, read: {} });

/** The edits of the notes, by session id. */
export const notesEditsAtomFamily = atomFamily((_sessionId: string) => createEditsAtom<{ notes: string }>());

/** Call this when the edited object is deleted. A save that still waits then has nothing to store. */
export function dropEdits<Fields>(editsAtom: PrimitiveAtom<Edits<Fields>>): void {
  store.set(editsAtom, { typed: {}, read: {} });
}
