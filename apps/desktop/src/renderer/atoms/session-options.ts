import { atom } from 'jotai';
import { atomFamily } from 'jotai-family';
import { DEFAULT_THINKING_LEVEL, type PermissionMode, type ThinkingLevel } from '../../shared/types.ts';
import { setSessionPermissionMode, setSessionThinkingLevel } from './session-commands.ts';
import { sessionMetaAtomFamily } from './sessions.ts';
import { store } from './store.ts';

export interface SessionOptions {
  /** Whether the next message is sent with "ultrathink". It is switched off after that message, and never stored. */
  ultrathinkEnabled: boolean;
  permissionMode: PermissionMode;
  thinkingLevel: ThinkingLevel;
}

export type SessionOptionUpdates = Partial<SessionOptions>;

export const defaultSessionOptions: SessionOptions = {
  ultrathinkEnabled: false,
  permissionMode: 'ask',
  thinkingLevel: DEFAULT_THINKING_LEVEL,
};

const ultrathinkAtomFamily = atomFamily((_id: string) => atom(defaultSessionOptions.ultrathinkEnabled));

/**
 * The options of a session. The permission mode and the thinking level come from the session itself, so that there is
 * no second copy of them.
 */
export const sessionOptionsAtomFamily = atomFamily((id: string) => {
  const metaAtom = sessionMetaAtomFamily(id);
  const modeAtom = atom((get) => get(metaAtom)?.permissionMode ?? defaultSessionOptions.permissionMode);
  const levelAtom = atom((get) => get(metaAtom)?.thinkingLevel ?? defaultSessionOptions.thinkingLevel);
  return atom((get): SessionOptions => ({
    ultrathinkEnabled: get(ultrathinkAtomFamily(id)),
    permissionMode: get(modeAtom),
    thinkingLevel: get(levelAtom),
  }));
});

export function changeSessionOptions(id: string, updates: SessionOptionUpdates): void {
  const { ultrathinkEnabled, permissionMode: mode, thinkingLevel: level } = updates;
  if (ultrathinkEnabled !== undefined) store.set(ultrathinkAtomFamily(id), ultrathinkEnabled);
  if (mode) void setSessionPermissionMode(id, mode);
  if (level) void setSessionThinkingLevel(id, level);
}

/** Switches ultrathink off for one session, or for all sessions if no id is given. */
export function dropUltrathink(id?: string): void {
  for (const each of id ? [id] : ultrathinkAtomFamily.getParams()) store.set(ultrathinkAtomFamily(each), false);
}
