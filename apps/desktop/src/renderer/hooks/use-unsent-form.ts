import { useAtomValue } from 'jotai';
import { useState } from 'react';
import { windowWorkspaceIdAtom } from '@/atoms/sessions.ts';
import * as storage from '@/lib/local-storage.ts';

/**
 * Stores the typed text of a form that is sent with a button, until `clear` is called. The text even survives a
 * restart. Do not use it for secrets, because it stores the text unencrypted.
 */
export function useUnsentForm<Form extends object>(name: string, shape: storage.Shape<Form>, empty: Form) {
  const key = storage.KEYS.unsentForm;
  const suffix = `${name}:${useAtomValue(windowWorkspaceIdAtom)}`;
  const [form, setForm] = useState(() => storage.get(key, shape, empty, suffix));

  function store(next: Form): void {
    setForm(next);
    storage.set(key, next, suffix);
  }

  return { form, change: (changes: Partial<Form>) => store({ ...form, ...changes }), clear: () => store(empty) };
}
