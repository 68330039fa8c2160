/*
 * These tests check that a stored atom rejects values of the wrong shape and builds each change on
 * what storage holds at that moment. They write to local storage directly, behind the atom, to
 * play the part of another window.
 */
import { atom } from 'jotai';
import { expect, test } from 'vitest';
import { z } from 'zod';
import { get, KEYS, set } from '@/lib/local-storage.ts';
import { store } from './store.ts';
import { storedAtom, withMember } from './stored.ts';

const texts = z.array(z.string());

test.each([null, 'text', [1], undefined])('a stored %j counts as absent where texts are expected', (value) => {
  set(KEYS.recentWorkingDirs, value);
  expect(store.get(storedAtom(KEYS.recentWorkingDirs, texts, ['default']))).toEqual(['default']);
});

test('a change is applied to the value from other windows, and each workspace has its own value', () => {
  const workspaceAtom = atom<string | null>('one');
  const listAtom = storedAtom(KEYS.collapsedSidebarItems, texts, [], workspaceAtom);
  expect(store.get(listAtom)).toEqual([]);
  set(KEYS.collapsedSidebarItems, ['theirs'], 'one');
  store.set(listAtom, (list) => [...list, 'ours']);
  // The atom's copy is still `['theirs', 'ours']` here. The next change reads storage, finds
  // 'both' already there and moves it to the end, so it appears once.
  set(KEYS.collapsedSidebarItems, ['theirs', 'ours', 'both'], 'one');
  store.set(listAtom, (list) => withMember(list, 'both', true));
  store.set(workspaceAtom, 'two');
  expect(store.get(listAtom)).toEqual([]);
  expect(get(KEYS.collapsedSidebarItems, texts, null, 'one')).toEqual(['theirs', 'ours', 'both']);
});
