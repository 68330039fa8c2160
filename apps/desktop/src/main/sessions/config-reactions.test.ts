/*
 * Runs `ConfigReactions` on real folders: the tests edit, delete, move or copy files as another
 * program would, then wait for the effect. Two records show the outcome: `sent` holds what went
 * through the function that sends to windows, and `workspace.events` holds the events of sessions.
 * A new workspace, session and watcher are set up before each test. The watcher notices changes
 * with a delay, so expected effects are polled for, while the absence of an effect is checked
 * after a fixed sleep.
 */
import { randomUUID } from 'node:crypto';
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmdirSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { addWorkspace, getWorkspaces, setSpellCheck } from '@zorva-agent/shared/config';
import { getSessionFilePath, saveSession } from '@zorva-agent/shared/sessions';
import { createStatus, deleteStatus } from '@zorva-agent/shared/statuses';
import { writeFile } from '@zorva-agent/shared/utils/test-folders';
import { afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { prepareConfig } from './agent/test-agents.ts';
import { ConfigReactions } from './config-reactions.ts';
import { getSession, getSessions, loadSessionsFromDisk } from './conversation/loading.ts';
import { createSession } from './list/creation.ts';
import { setActiveViewingSession } from './list/read-state.ts';
import type { ManagedSession } from './session/managed-session.ts';
import { createMessage } from './session/messages.ts';
import { RunningTurn } from './session/running-turn.ts';
import { loadStored, TestWorkspace } from './session/test-session.ts';
import { flushSession, persistSession } from './storage/persistence.ts';
import { changeSession } from './storage/session-changes.ts';

let workspace: TestWorkspace;
let session: ManagedSession;
let rootPath: string;
/**
 * Each entry is the workspace id, the channel and then the arguments of one call.
 */
let sent: unknown[][];
let reactions: ConfigReactions;
/**
 * The session that counts as being typed in. The callback given to `ConfigReactions` reads this
 * variable anew at each call, so a test can change it while a deletion is being handled.
 */
let typedIn: ManagedSession | undefined;

beforeAll(prepareConfig);

beforeEach(async () => {
  workspace = new TestWorkspace();
  session = await workspace.addSession('calm-river', { labels: ['bug', 'ui'], sessionStatus: 'todo' });
  ({ rootPath } = session.workspace);
  sent = [];
  typedIn = undefined;
  // Undefined selects the default for the automation lookup, which finds none, so no hooks or
  // heartbeats take part in these tests.
  reactions = new ConfigReactions(
    workspace.registry,
    (workspaceId, channel, ...args) => void sent.push([workspaceId, channel, ...args]),
    undefined,
    (session) => session === typedIn,
  );
  reactions.setupConfigWatcher(rootPath, 'w');
});

// Also stops the watchers that a test has added with its own calls of `setupConfigWatcher`.
afterEach(() => reactions.dispose());

/** Changes the file's header, as an editor would. */
const editHeader = (change: (header: Record<string, unknown>) => void) => {
  const file = getSessionFilePath(rootPath, session.id);
  // The first line of a session file is the header. The remaining lines are the messages, which
  // are put back unchanged.
  const [line = '', ...messages] = readFileSync(file, 'utf8').split('\n');
  const header = JSON.parse(line);
  change(header);
  writeFileSync(file, [JSON.stringify(header), ...messages].join('\n'));
};

test('an edit in the file of an idle session is taken over and sent to the windows', async () => {
  editHeader((header) => {
    // The labels are the same two as before in another order, which counts as a change.
    Object.assign(header, { name: 'Mine', isFlagged: true, labels: ['ui', 'bug'] });
    delete header.sessionStatus;
  });
  // The wait ends with the first event, and the whole list is compared right after it, so the
  // three events have to be sent together.
  await expect.poll(() => workspace.events).not.toEqual([]);
  expect(session).toMatchObject({ name: 'Mine', isFlagged: true, labels: ['ui', 'bug'], sessionStatus: 'todo' });
  expect(workspace.events).toEqual([
    { type: 'labels_changed', labels: ['ui', 'bug'], sessionId: session.id },
    { type: 'session_flagged', sessionId: session.id },
    { type: 'name_changed', name: 'Mine', sessionId: session.id },
  ]);
});

test('an answer that another instance has received is marked as read if the user is looking at it', async () => {
  setActiveViewingSession(workspace.registry, session.id, 'w');
  editHeader((header) => Object.assign(header, { hasUnread: true }));
  // Looks at the last event, because taking over the header may first report the session as unread
  // before it is marked as read.
  await expect.poll(() => workspace.events.at(-1)).toMatchObject({ type: 'unread_changed', hasUnread: false });
  setActiveViewingSession(workspace.registry, null, 'w');
  expect(loadStored(session)?.hasUnread).toBe(false);
});

test('an edit in the file during a turn is ignored', async () => {
  session.turn = new RunningTurn(session.id, { messageId: 'm', text: 'Hello' });
  editHeader((header) => Object.assign(header, { name: 'Mine' }));
  await sleep(400); // four times as long as the watcher needs to notice a change
  // The session was created without a name, so undefined shows that the edit was not taken over.
  expect(session.name).toBeUndefined();
  expect(workspace.events).toEqual([]);
});

test("the application's own writes never undo its later changes", async () => {
  const { events } = workspace;
  for (let round = 1; round <= 6; round++) {
    // This change is written at once. The watcher notices the written file a little later.
    await changeSession(session, { type: round % 2 ? 'session_flagged' : 'session_unflagged' });
    // The pause grows from 20 ms in the first round to 120 ms in the sixth. The watcher needs
    // about 100 ms, so it can notice the written file before or after the labels change.
    await sleep(20 * round);
    session.labels = [`round-${round}`];
    persistSession(session); // the labels are written half a second later
    await sleep(20 * round);
  }
  // Round 6 is even, so the last change of the flag removes it.
  const final = { isFlagged: false, labels: ['round-6'] };
  await expect.poll(() => loadStored(session)).toMatchObject(final);
  await sleep(400); // so that the watcher has noticed the last write too
  expect(session).toMatchObject(final);
  // One event per round, from the change of the flag. The labels are set directly on the session
  // and send nothing. If an older state of the file were taken over, further events would appear.
  expect(events).toHaveLength(6);
});

test('a session whose status was removed is shown as "todo" until the status is back', async () => {
  // Empties `sent` first, so that the report of an earlier change cannot satisfy the wait for this
  // one.
  const noticed = async (change: () => unknown) => {
    sent = [];
    change();
    await expect.poll(() => sent).toContainEqual([null, 'statuses:changed', 'w']);
  };
  const addStatus = () => createStatus(rootPath, { label: 'Blocked', category: 'open' });
  await noticed(addStatus);
  const blocked = await workspace.addSession('red-stone', { sessionStatus: 'blocked' });
  // Reads the status as windows get it, which can differ from the status that the session itself
  // holds.
  const shown = () => getSessions(workspace.registry).find(({ id }) => id === blocked.id)?.sessionStatus;
  await noticed(() => deleteStatus(rootPath, 'blocked'));
  expect(shown()).toBe('todo');
  await noticed(addStatus);
  expect(shown()).toBe('blocked');
  const told = { type: 'session_status_changed', sessionId: blocked.id };
  // The first creation of the status sends no event, because no session had that status yet.
  expect(workspace.events).toEqual([
    { ...told, sessionStatus: 'todo' },
    { ...told, sessionStatus: 'blocked' },
  ]);
  expect([blocked.sessionStatus, loadStored(blocked)?.sessionStatus]).toEqual(['blocked', 'blocked']);
});

// Each row has a path in the workspace, the new content and the expected entry in `sent`.
// Settings, labels and statuses are reported to all windows without their content. Skills and
// sources go to the windows of the workspace, together with the newly loaded list.
test.each([
  ['config.json', { name: 'Renamed' }, [null, 'settings:changed']],
  ['labels/config.json', { labels: [] }, [null, 'labels:changed', 'w']],
  ['statuses/config.json', { statuses: [] }, [null, 'statuses:changed', 'w']],
  [
    'skills/greet/SKILL.md',
    '---\nname: Greet\ndescription: Greets\n---\nSay hello.',
    ['w', 'skills:changed', [expect.objectContaining({ slug: 'greet' })]],
  ],
  [
    'sources/crm/config.json',
    { id: 'crm-1', slug: 'crm', name: 'CRM', type: 'local', provider: 'files', enabled: true, local: { path: '/tmp' } },
    ['w', 'sources:changed', [expect.objectContaining({ config: expect.objectContaining({ slug: 'crm' }) })]],
  ],
])('windows hear of %s', async (path, content, event) => {
  reactions.setupConfigWatcher(rootPath, 'w'); // called again, as for a second window
  writeFile(join(rootPath, path), content);
  await expect.poll(() => sent).toContainEqual(event);
});

test('a workspace loads its sessions when its drive is connected, and no folder is created in its place before', async () => {
  // Holds both the mount point and the drive while it is away, so that the renames stay on one
  // file system, where they can succeed.
  const place = mkdtempSync(join(homedir(), 'drive-'));
  const drive = join(place, 'drive');
  const { id } = addWorkspace({ name: 'Late', rootPath: join(drive, 'late') });
  // Stored before the drive goes away and before the workspace is watched, so the session exists
  // on the drive but is not loaded.
  await saveSession({ id: 'late-lake', workspaceRootPath: join(drive, 'late'), createdAt: 1, messages: [] });
  renameSync(drive, join(place, 'away'));
  mkdirSync(drive); // the empty mount point of a disconnected drive

  reactions.setupConfigWatcher(join(drive, 'late'), id);
  const { registry } = workspace;
  expect(getWorkspaces().find((listed) => listed.id === id)?.isMissing).toBe(true);
  await expect(createSession(registry, id)).rejects.toThrow('見つかりません');
  expect(readdirSync(drive)).toEqual([]);

  // This removes an empty folder only, so it would throw if something had been created in the
  // mount point.
  rmdirSync(drive);
  renameSync(join(place, 'away'), drive);
  await expect.poll(() => getSessions(registry, id), { timeout: 10_000 }).toMatchObject([{ id: 'late-lake' }]);
  expect(sent).toContainEqual([null, 'settings:changed']);
  expect(getWorkspaces().find((listed) => listed.id === id)?.isMissing).toBeUndefined();
});

test("a change of the application's file is reported once, even if several workspaces are watched", async () => {
  const other = await new TestWorkspace().addSession('red-stone');
  // The watcher from `beforeEach` was the first one, so it reports the application's files. If
  // this second one did so too, the count below would be two.
  reactions.setupConfigWatcher(other.workspace.rootPath, 'other');
  setSpellCheck(true);
  await expect.poll(() => sent).toContainEqual([null, 'settings:changed']);
  // Changes are reported in order, so after this one no earlier report is missing.
  createStatus(rootPath, { label: 'Blocked', category: 'open' });
  await expect.poll(() => sent).toContainEqual([null, 'statuses:changed', 'w']);
  expect(sent.filter(([, channel]) => channel === 'settings:changed')).toHaveLength(1);
});

test('a session that another instance creates or deletes appears or disappears here, unless a turn is running', async () => {
  const { registry, events } = workspace;
  // These names hide the outer `rootPath`: the test works in a workspace of its own, beside the
  // one that is already watched.
  const { id: workspaceId, rootPath } = addWorkspace({ name: 'Shared', rootPath: mkdtempSync(join(homedir(), 'w-')) });
  reactions.setupConfigWatcher(rootPath, workspaceId);
  const folderOf = (id: string) => join(rootPath, 'sessions', id);
  // Writes a file with a header and no messages, without going through the application's own way
  // of saving.
  const makeElsewhere = (id: string) => {
    const header = { id, workspaceRootPath: rootPath, createdAt: 1, name: 'Theirs', permissionMode: 'allow-all' };
    writeFile(join(folderOf(id), 'session.jsonl'), JSON.stringify(header));
  };
  const ids = () => getSessions(registry, workspaceId).map(({ id }) => id);
  makeElsewhere('one');
  await expect.poll(ids).toEqual(['one']);
  makeElsewhere('two');
  await expect.poll(() => ids().toSorted()).toEqual(['one', 'two']);
  // The permission mode in a file from elsewhere is not adopted: "allow-all" arrives as "safe".
  expect(registry.require('two')).toMatchObject({ name: 'Theirs', permissionMode: 'safe' });

  // Both folders are deleted next. The session with a turn has to stay, and no deletion may be
  // reported for it.
  registry.require('one').turn = new RunningTurn('one', { messageId: 'm', text: 'Hello' });
  for (const id of ['one', 'two']) rmSync(folderOf(id), { recursive: true });
  await expect.poll(ids).toEqual(['one']);
  await expect
    .poll(() => events)
    .toMatchObject([
      { type: 'session_created', sessionId: 'one' },
      { type: 'session_created', sessionId: 'two' },
      { type: 'session_deleted', sessionId: 'two' },
    ]);
});

test('a session whose folder is away for a moment returns complete, even if an older version returns', async () => {
  const { id: workspaceId, rootPath } = addWorkspace({ name: 'Moved', rootPath: mkdtempSync(join(homedir(), 'w-')) });
  reactions.setupConfigWatcher(rootPath, workspaceId);
  const { registry } = workspace;
  const ids = () => getSessions(registry, workspaceId).map(({ id }) => id);
  const folder = join(rootPath, 'sessions', 'one');
  const messages = ['First', 'Second'].map((content) => ({ id: content, type: 'user' as const, content }));
  const sdkSessionId = randomUUID();
  const memory = join(homedir(), '.claude', 'projects', 'p', `${sdkSessionId}.jsonl`);
  writeFile(memory, '{}');
  // Stores the first `count` messages, so `store(1)` makes the older version and `store(2)` the
  // complete one.
  const store = (count: number) =>
    saveSession({
      id: 'one',
      workspaceRootPath: rootPath,
      createdAt: 1,
      sdkSessionId,
      messages: messages.slice(0, count),
    });
  await store(1);
  // The copy lies beside the workspace, not in its sessions folder, so it is not taken for another
  // session.
  cpSync(folder, `${rootPath}-old`, { recursive: true });
  await store(2);
  // The messages must be in memory before the folder goes away, because they are what completes an
  // older version later.
  loadSessionsFromDisk(registry);
  await getSession(registry, 'one');

  // A window does not leave the session if the folder returns soon, or if the user is typing.
  const eventsBefore = workspace.events.length;
  // A missing folder is checked after 3000 ms. After 1500 ms away it is back by then. After 4500
  // ms it is not, but `typedIn` was set at the end of the first round, so a second wait follows,
  // until about 6000 ms, and finds the folder.
  for (const awayMs of [1500, 4500]) {
    renameSync(folder, `${rootPath}-away`);
    await sleep(awayMs);
    renameSync(`${rootPath}-away`, folder);
    // Lets the pending check finish: 1500 + 2500 ms is past the first wait, and 4500 + 2500 ms is
    // past the second.
    await sleep(2500);
    typedIn = registry.require('one');
  }
  expect(workspace.events.slice(eventsBefore)).toEqual([]);
  // While the user is typing, a missing folder is waited for without end, so the deletions below
  // would never be reported.
  typedIn = undefined;

  // The first pass brings back the folder that was just moved. The second brings back the old
  // copy, which holds only "First".
  for (const from of [`${rootPath}-away`, `${rootPath}-old`]) {
    renameSync(folder, `${rootPath}-away`);
    await expect.poll(ids).toEqual([]);
    expect(workspace.events.at(-1)).toMatchObject({ type: 'session_deleted', isFolderMissing: true });
    renameSync(from, folder);
    await expect.poll(ids).toEqual(['one']);
    // Both messages are expected in the file in both passes, so after the return of the old copy
    // the second message has to be written again.
    await expect.poll(() => loadStored(registry.require('one'))?.messages).toMatchObject(messages);
  }
  expect(existsSync(memory), 'the model remembers the conversation').toBe(true);
});

// The turn is set after the message has been saved, so the two rows differ in nothing but the
// state in which the file is lost.
test.each([
  ['nobody uses the session', null],
  ['the agent works for minutes', new RunningTurn('calm-river', { messageId: 'm', text: 'Hello' })],
])('a session whose file alone was deleted gets it back, also if %s', async (_, turn) => {
  await getSession(workspace.registry, session.id);
  session.messages.push(createMessage({ role: 'user', content: 'Still here' }));
  persistSession(session);
  await flushSession(session);
  session.turn = turn;
  // The folder stays, which is what separates this case from the deletion of a session.
  rmSync(getSessionFilePath(rootPath, session.id));
  // Longer than the 3000 ms for which a missing file may be left alone before it is written again.
  await expect
    .poll(() => loadStored(session)?.messages, { timeout: 5000 })
    .toContainEqual(expect.objectContaining({ content: 'Still here' }));
});

test('a session folder that is copied while the application runs appears when the copy is complete', async () => {
  const { id: workspaceId, rootPath } = addWorkspace({ name: 'Copied', rootPath: mkdtempSync(join(homedir(), 'w-')) });
  reactions.setupConfigWatcher(rootPath, workspaceId);
  await saveSession({
    id: 'copied',
    workspaceRootPath: rootPath,
    createdAt: 1,
    messages: [],
    sharedUrl: 'https://a.test',
  });
  const { registry } = workspace;
  loadSessionsFromDisk(registry);
  // The header in the copy still contains the id "copied", so the new id cannot simply be read
  // from it.
  cpSync(join(rootPath, 'sessions', 'copied'), join(rootPath, 'sessions', 'copied 2'), { recursive: true });
  const sessions = () => getSessions(registry, workspaceId).map(({ id, sharedUrl }) => [id, sharedUrl]);
  // The copy gets an id of its own, made from the folder's name without the space, and does not
  // inherit the link under which the original is shared.
  await expect.poll(sessions, { timeout: 10_000 }).toContainEqual(['copied-2', undefined]);
  expect(sessions()).toContainEqual(['copied', 'https://a.test']);
});
