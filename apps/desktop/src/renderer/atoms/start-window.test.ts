/*
 * Runs the real atoms, store and event routing against a mocked `window.appBridge`, so a test
 * covers the whole path from a user action or session event to the state and the bridge calls.
 * Before each test, a new bridge is installed and workspace "w" is selected, which loads the
 * sessions "a", "b" and "child" into the shared store. Tests then send events through
 * `routeSessionEvent` or call the commands, and compare atoms and recorded calls. The store
 * outlives a single test, so the order in the setup and the final `saveAll` matter.
 */
import { toast } from 'sonner';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { testSession as session } from '@/event-processor/test-session.ts';
import { saveAll } from '@/lib/waiting-saves.ts';
import type { Message, SessionEvent } from '../../shared/types.ts';
import { draftAtomFamily, getDraft, loadDrafts, setDraftText, shareDrafts, takeDraft } from './drafts.ts';
import { notesEditsAtomFamily } from './edits.ts';
import { pendingPermissionAtomFamily, respondToPermission } from './questions.ts';
import { routeSessionEvent } from './route-session-event.ts';
import { sendMessage } from './send-message.ts';
import { deleteSession, flagSession, renameSession } from './session-commands.ts';
import { changeSessionOptions, sessionOptionsAtomFamily } from './session-options.ts';
import {
  backgroundCallsAtomFamily,
  ensureSessionMessagesLoaded,
  getSession,
  getSessionMeta,
  sessionMetaMapAtom,
  windowWorkspaceIdAtom,
} from './sessions.ts';
import { loadSessions, selectWorkspace, sessionsErrorAtom } from './start-window.ts';
import { store } from './store.ts';

// Tests the atoms of a window. The tests themselves set the answers of the main process.

const said = (content: string): Message => ({ id: content, role: 'user', content, timestamp: 1 });
const answered = (content: string, fields = {}): Message => ({ ...said(content), role: 'assistant', ...fields });
/**
 * "big" is the original image data. A stored file with `resizedBase64` must replace it in what the
 * agent receives.
 */
const file = (name: string) => ({ type: 'image', path: name, name, mimeType: '', size: 1, base64: 'big' }) as const;
const question = (sessionId: string, requestId: string): SessionEvent => ({
  type: 'permission_request',
  sessionId,
  request: { sessionId, requestId, toolName: 'Bash', description: '' },
});
const ids = () => [...store.get(sessionMetaMapAtom).keys()];
const contents = (id: string) => getSession(id)?.messages.map(({ content }) => content);

/**
 * Gives a promise that the test settles by hand, to choose when a slow answer arrives. The promise
 * constructor runs its callback at once, so `resolve` is already the real one when it is returned.
 */
function later<Value>() {
  let resolve = (_: Value) => {};
  const promise = new Promise<Value>((settle) => (resolve = settle));
  return { promise, resolve };
}

/**
 * The loose types let a test pass any arguments and later set an answer of another shape, for
 * example null first and a session afterwards.
 */
const answering = <Answer>(answer?: Answer) => vi.fn(async (..._: unknown[]): Promise<unknown> => answer);
/**
 * The three sessions differ on purpose: "a" has a name and so does not count as empty, "b" has
 * neither name nor answer, and "child" belongs to "a" for the cascades.
 */
const createBridge = () => ({
  getSessions: answering([session('a', { name: 'A' }), session('b'), session('child', { parentSessionId: 'a' })]),
  getSessionMessages: answering(null),
  getWorkspaces: answering([]),
  listLlmConnectionsWithStatus: answering([]),
  getAllDrafts: answering({}),
  getNotificationsEnabled: answering(true),
  reportPageFailure: answering(false),
  showDeleteSessionConfirmation: answering(false),
  updateBadgeCount: answering(),
  showNotification: answering(),
  switchWorkspace: answering(),
  setDraft: answering(),
  getDraftAttachments: answering([]),
  addDraftAttachment: answering(),
  removeDraftAttachment: answering(),
  sessionCommand: answering(),
  deleteSession: answering(),
  respondToPermission: answering(true),
  storeAttachment: answering(),
  sendMessage: vi.fn(async (..._: Parameters<typeof window.appBridge.sendMessage>) => {}),
});
let bridge = createBridge();

// The bridge must be in place before `selectWorkspace`, which loads the sessions through it. The
// workspace id is set to null first, so that each test selects "w" from the same starting point.
// The console is silenced because several tests cause failures that the code logs.
beforeEach(async () => {
  bridge = createBridge();
  vi.stubGlobal('appBridge', bridge);
  for (const level of ['error', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  store.set(windowWorkspaceIdAtom, null);
  await selectWorkspace('w');
});

// Carries out delayed saves while this test's bridge is still installed. Otherwise they could turn
// up among the recorded calls of the next test.
afterEach(saveAll);

test('a text delta does not change the list', () => {
  routeSessionEvent({ type: 'text_delta', sessionId: 'a', delta: 'He', entry: answered('He', { isStreaming: true }) });
  // The map is remembered only after the first piece, because that piece adds a message and raises
  // `messageCount` from 0 to 1. The second piece only lengthens the text, so `writeSession` finds
  // equal fields and must keep the identical map, which `toBe` checks.
  const metas = store.get(sessionMetaMapAtom);
  routeSessionEvent({ type: 'text_delta', sessionId: 'a', delta: 'llo' });
  expect(store.get(sessionMetaMapAtom)).toBe(metas);
  expect(contents('a')).toEqual(['Hello']);
});

test('opening a running session loads its messages and sources once, and keeps unconfirmed messages', async () => {
  const entry = answered('piece', { isStreaming: true });
  routeSessionEvent({ type: 'text_delta', sessionId: 'a', delta: 'piece', entry });
  // The bridge accepts the call, but no `user_message` event follows, so "mine" stays pending.
  // That is why `merge` keeps it, while the streamed "piece" gives way to the loaded messages.
  await sendMessage('a', 'mine');
  bridge.getSessionMessages.mockResolvedValue(session('a', { messages: [said('old')], enabledSourceSlugs: ['wiki'] }));
  // The two simultaneous calls share one promise in `sessionLoadingPromises`. The call after them
  // finds the session in `loadedSessionsAtom`. So the bridge is asked once for all three.
  await Promise.all([ensureSessionMessagesLoaded('a'), ensureSessionMessagesLoaded('a')]);
  await ensureSessionMessagesLoaded('a');
  expect(contents('a')).toEqual(['old', 'mine']);
  expect(getSessionMeta('a')).toMatchObject({ name: 'A', enabledSourceSlugs: ['wiki'] });
  expect(bridge.getSessionMessages).toHaveBeenCalledOnce();
});

test.each([
  ['of this workspace comes as it is', session('x', { permissionMode: 'allow-all', hidden: true }), true],
  ["that is another workspace's stays out", session('x', { workspaceId: 'other' }), false],
  ['that is gone stays out', null, false],
])('an unknown session %s', async (_, answer, isTaken) => {
  bridge.getSessionMessages.mockResolvedValue(answer);
  routeSessionEvent({ type: 'text_delta', sessionId: 'x', delta: 'piece' });
  // The event alone must not create a session. It only starts a request, and the session appears
  // when an answer with the right workspace arrives.
  expect(getSessionMeta('x')).toBeUndefined();
  await expect.poll(() => bridge.getSessionMessages).toHaveResolved();
  await ensureSessionMessagesLoaded('x');
  // One check covers two things: a session that was taken must have kept its `hidden` field, and
  // one that stayed out has no meta and gives false. In the same way, "ask" is the default for a
  // session the page does not have.
  expect(getSessionMeta('x')?.hidden ?? false).toBe(isTaken);
  expect(store.get(sessionOptionsAtomFamily('x')).permissionMode).toBe(isTaken ? 'allow-all' : 'ask');
});

test('cascades include the sub-sessions. A session that disappears loses its requests, and keeps its draft', () => {
  routeSessionEvent({ type: 'session_archived_cascade', sessionId: 'a', count: 2 });
  expect(ids().filter((id) => getSessionMeta(id)?.isArchived)).toEqual(['a', 'child']);
  setDraftText('child', 'unsent');
  routeSessionEvent(question('child', '1'));
  routeSessionEvent({ type: 'session_deleted_cascade', sessionId: 'a', count: 2 });
  expect([ids(), getDraft('child'), store.get(pendingPermissionAtomFamily('child'))]).toEqual([
    ['b'],
    'unsent',
    undefined,
  ]);
  // The draft is stored although the test neither waits nor calls `saveAll`, so one of the events
  // has brought the delayed save forward. The single call also shows that the deletion did not
  // store an empty text over it.
  expect(bridge.setDraft.mock.calls).toEqual([['child', 'unsent']]);
});

test.each([
  ['are dropped when the user deletes it', undefined, {}],
  ['wait for its missing folder', true as const, { notes: 'unsaved' }],
])('the unsaved notes of a session %s', (_, isFolderMissing, typed) => {
  // The atom is fetched before the event and read again afterwards, so the check does not depend
  // on whether the family still holds it.
  const editsAtom = notesEditsAtomFamily('a');
  store.set(editsAtom, { typed: { notes: 'unsaved' }, read: {} });
  routeSessionEvent({ type: 'session_deleted', sessionId: 'a', isFolderMissing });
  expect(store.get(editsAtom).typed).toEqual(typed);
});

test('a permission request is queued once, and removed only by its own answer or end', async () => {
  const shown = () => store.get(pendingPermissionAtomFamily('a'))?.requestId;
  // The second "1" is a repeat and must not be queued again. Both answers below are for "1", so if
  // an answer simply removed the first request in the queue, the second one would take away "2"
  // unanswered.
  for (const requestId of ['1', '2', '1']) routeSessionEvent(question('a', requestId));
  await Promise.all([respondToPermission('a', '1', true, false), respondToPermission('a', '1', true, false)]);
  expect(shown()).toBe('2');
  routeSessionEvent({ type: 'permission_resolved', sessionId: 'a', requestId: '2' });
  expect(shown()).toBeUndefined();
});

test('background work is listed until it ends, also in a page that opens later', async () => {
  const call = { sessionId: 'a', toolUseId: 'u', toolName: 'Task' };
  const listed = () => store.get(backgroundCallsAtomFamily('a'));
  const entry: Message = { id: 'm', role: 'tool', content: '', timestamp: 1, toolStatus: 'backgrounded', taskId: 't' };
  routeSessionEvent({ type: 'task_backgrounded', ...call, taskId: 't', entry });
  routeSessionEvent({ type: 'task_progress', ...call, elapsedSeconds: 3, entry: { ...entry, elapsedSeconds: 3 } });
  // The end of the turn must not clear the list, because the call still has the status
  // "backgrounded", and that is what `backgroundCallsAtomFamily` filters by.
  routeSessionEvent({ type: 'complete', sessionId: 'a' });
  expect(listed()).toMatchObject([{ taskId: 't', elapsedSeconds: 3 }]);

  // These calls now serve as the stored conversation. `loadSessions` empties the messages of the
  // page, as in a page that has just opened, so the list is empty until the session itself is
  // loaded.
  const messages = listed();
  bridge.getSessionMessages.mockResolvedValue(session('a', { messages }));
  await loadSessions();
  expect(listed()).toEqual([]);
  await ensureSessionMessagesLoaded('a');
  expect(listed()).toEqual(messages);
  const ended: Message = { ...entry, toolStatus: 'completed', toolResult: 'The answer' };
  routeSessionEvent({ type: 'tool_result', ...call, result: 'The answer', entry: ended });
  expect(listed()).toEqual([]);
  expect(getSession('a')?.messages).toMatchObject([{ toolResult: 'The answer' }]);
});

test('a command is shown without waiting. If it fails, it is undone and reported, and later changes stay', async () => {
  const told = vi.spyOn(toast, 'error');
  bridge.sessionCommand.mockRejectedValueOnce(new Error('Disk full'));
  // Not awaited yet, because the flag must be visible while the command is still running. The
  // rejection applies to this first bridge call, so the renaming below succeeds.
  const flagging = flagSession('a');
  expect(getSessionMeta('a')?.isFlagged).toBe(true);
  expect(await Promise.all([flagging, renameSession('a', 'New')])).toEqual([false, true]);
  // Undoing restores only the fields of the failed command, here `isFlagged` to its earlier
  // undefined. Restoring the whole earlier session would also bring back the name "A".
  expect(getSessionMeta('a')).toMatchObject({ isFlagged: undefined, name: 'New' });
  expect(told).toHaveBeenCalledWith(expect.any(String), expect.objectContaining({ description: 'Disk full' }));
});

test('deleting asks for confirmation only if the session is not empty', async () => {
  // The bridge answers the confirmation with false, so "a" stays. "b" is empty and is deleted
  // without a question.
  expect([await deleteSession('a'), await deleteSession('b')]).toEqual([false, true]);
  expect(bridge.showDeleteSessionConfirmation.mock.calls).toEqual([['A']]);
  expect(bridge.deleteSession.mock.calls).toEqual([['b']]);
});

test('attachments that cannot be stored are named and left out, and an empty message is not sent', async () => {
  bridge.storeAttachment.mockRejectedValue(new Error('Too large'));
  expect(await sendMessage('a', '', [file('x.png')])).toBe(false);
  // The single answer is used up by the first file, and the second falls back to the lasting
  // rejection. So "ok.png" is stored and "x.png" is not.
  bridge.storeAttachment.mockResolvedValueOnce({ storedPath: '/s/ok.png', resizedBase64: 'small' });
  expect(await sendMessage('b', 'Look', [file('ok.png'), file('x.png')])).toBe(true);
  // The warning comes before the message, because it is added while the files are being stored,
  // and the message is created only after that.
  expect(contents('b')).toEqual([expect.stringMatching(/1 attachment\(s\).*: x\.png$/), 'Look']);
  expect(bridge.sendMessage).toHaveBeenCalledOnce();
  expect(bridge.sendMessage.mock.lastCall?.[2]).toMatchObject([{ storedPath: '/s/ok.png', base64: 'small' }]);
});

test('a message does not overtake one whose files are still being stored', async () => {
  bridge.storeAttachment.mockResolvedValue({ storedPath: '/s/ok.png' });
  // The second message has no files, but it finds an entry for "a" in `storing` and waits for it.
  // Without that wait it would reach the bridge first.
  await Promise.all([sendMessage('a', 'Look', [file('ok.png')]), sendMessage('a', 'At the left')]);
  expect(bridge.sendMessage.mock.calls.map(([, text]) => text)).toEqual(['Look', 'At the left']);
});

test('a failed message shows the reason and keeps ultrathink on, and a refused message returns to the composer', async () => {
  changeSessionOptions('a', { ultrathinkEnabled: true });
  bridge.sendMessage.mockRejectedValueOnce(new Error('No link'));
  expect(await sendMessage('a', 'first')).toBe(false);
  // The session was idle before the attempt, so the failure must also take back the `isProcessing`
  // that was set when the message was shown.
  expect(getSessionMeta('a')?.isProcessing).toBe(false);

  await sendMessage('a', 'second');
  // The options carry the value read before sending. Ultrathink is switched off only after the
  // bridge has accepted the call, so the message still has it and the next one does not.
  const options = bridge.sendMessage.mock.lastCall?.[4];
  expect([options?.ultrathinkEnabled, store.get(sessionOptionsAtomFamily('a')).ultrathinkEnabled]).toEqual([
    true,
    false,
  ]);
  setDraftText('a', 'third');
  // This id links the refusal to the text kept in `unconfirmed`. The message leaves the
  // conversation, and its text goes above "third", which was typed in the meantime.
  const refusedMessageId = options?.optimisticMessageId;
  const entry: Message = { id: 'e', role: 'error', content: 'Unreadable', timestamp: Date.now() };
  routeSessionEvent({ type: 'error', sessionId: 'a', error: 'Unreadable', refusedMessageId, entry });
  expect(contents('a')).toEqual(['Failed to send message: No link', 'Unreadable']);
  expect(store.get(draftAtomFamily('a')).text).toBe('second\nthird');
});

// The command matches in any case but only as a whole word, so "/compactly" gives no badge, and
// the list is then undefined and not empty. In the third text, 17 characters precede the path
// "plans/a.md", which has 10, so the badge spans 17 to 27.
test.each([
  ['/Compact now', [{ type: 'command', rawText: '/Compact', start: 0, end: 8 }]],
  ['/compactly', undefined],
  ['Read the plan at plans/a.md and execute it.', [{ type: 'file', label: 'a.md', start: 17, end: 27 }]],
])('the badges of "%s"', async (text, badges) => {
  await sendMessage('a', text);
  expect(bridge.sendMessage.mock.lastCall?.[4]).toMatchObject({ badges });
});

test('a text stays in the stored draft until its message is accepted, also if another window loads the draft', async () => {
  const accepted = (content: string, status: 'accepted' | 'processing' = 'accepted') =>
    routeSessionEvent({ type: 'user_message', sessionId: 'a', message: said(content), status });
  const lastStored = () => bridge.setDraft.mock.lastCall;
  // The trailing space is deliberate. The accepted message below says "first" without it and must
  // still be recognised as this text.
  setDraftText('a', 'first ');
  takeDraft('a');
  setDraftText('a', 'first');
  await saveAll();
  expect(lastStored()).toEqual(['a', 'first \nfirst']);

  accepted('first');
  await saveAll();
  expect([getDraft('a'), lastStored()]).toEqual(['first', ['a', 'first']]);
  accepted('first', 'processing');
  accepted('first'); // another window has sent the same text, so the text that was typed in this window stays
  expect(getDraft('a')).toBe('first');

  // Here the text comes from the stored drafts and was not sent by this window. An accepted
  // message with other text leaves it alone, and one with the same text empties the composer.
  bridge.getAllDrafts.mockResolvedValue({ a: 'first' });
  await loadDrafts();
  accepted('other');
  expect(getDraft('a')).toBe('first');
  accepted('first');
  expect(getDraft('a')).toBe('');
});

test('a draft is also stored while the user types without a pause', () => {
  vi.useFakeTimers();
  // One character is typed every 100 ms. The save runs 2000 ms after the first unsaved change,
  // when 20 characters are there, and again at 4000 ms with 40. If each change restarted the
  // delay, nothing would be stored during the loop. The last five characters are still waiting
  // when it ends.
  for (let length = 1; length <= 45; length++) {
    setDraftText('a', 'x'.repeat(length));
    vi.advanceTimersByTime(100);
  }
  vi.useRealTimers();
  expect(bridge.setDraft.mock.calls.map(([, text]) => String(text).length)).toEqual([20, 40]);
});

test('stored drafts do not replace text that was typed while they were loaded', async () => {
  const stored = later<unknown>();
  bridge.getAllDrafts.mockReturnValue(stored.promise);
  const loading = loadDrafts();
  setDraftText('a', 'typed');
  // The typed text is already saved when the older answer arrives, so it must win even though no
  // save is waiting any more.
  await saveAll();
  stored.resolve({ a: 'old', b: 'kept' });
  await loading;
  expect([getDraft('a'), getDraft('b')]).toEqual(['typed', 'kept']);
});

test('sending a message does not remove attachments that exist only in other windows', async () => {
  // A second channel with the same name receives what `shareDrafts` sends, as another window
  // would. Delivery is asynchronous, so the test polls for both changes.
  const otherWindow = new BroadcastChannel('drafts');
  const changes: unknown[] = [];
  otherWindow.addEventListener('message', ({ data }) => changes.push(data));
  shareDrafts();
  setDraftText('a', 'sent');
  takeDraft('a');
  await expect.poll(() => changes).toHaveLength(2);
  // The change carries an empty text and no attachments, so other windows learn nothing about
  // attachments that they should drop.
  expect(changes.at(-1)).toEqual(['a', { text: '' }]);
  otherWindow.close();
});

test('a switch of workspace saves the drafts first, and ignores late answers for the previous workspace', async () => {
  const [list, opened] = [later<unknown>(), later<unknown>()];
  // The first list request hangs, and later ones answer with the session of the other workspace.
  // Both requests for the old workspace are thus still open during the switch.
  bridge.getSessions.mockReturnValueOnce(list.promise).mockResolvedValue([session('x', { workspaceId: 'other' })]);
  bridge.getSessionMessages.mockReturnValue(opened.promise);
  const late = Promise.all([loadSessions(), ensureSessionMessagesLoaded('a')]);
  setDraftText('a', 'sent');
  takeDraft('a');
  setDraftText('a', 'unsent');
  await selectWorkspace('other');
  list.resolve([session('a')]);
  opened.resolve(session('a'));
  await late;
  // The late list must not bring "a" back. The late messages are ignored too, because the new
  // session list has cleared `sessionLoadingPromises`.
  expect(ids()).toEqual(['x']);
  // The sent text is saved along with the typed one, because its message has not been accepted
  // yet.
  expect(bridge.setDraft.mock.calls).toEqual([['a', 'sent\nunsent']]);
});

test('if the sessions cannot be loaded, the reason is shown until another attempt succeeds', async () => {
  // Only one request is rejected, so the second attempt gets the normal list and must clear the
  // reason.
  bridge.getSessions.mockRejectedValueOnce(new Error('Drive is away'));
  await selectWorkspace('other');
  expect(store.get(sessionsErrorAtom)).toBe('Drive is away');
  await loadSessions();
  expect(store.get(sessionsErrorAtom)).toBeNull();
});
