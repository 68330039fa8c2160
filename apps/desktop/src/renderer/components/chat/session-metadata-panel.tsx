/*
 * Draws the session's name and notes in an upper box and its files in a lower one, with a handle
 * between them. The name and the notes are saved in different ways: the name goes through a
 * delayed rename, and the notes go through shared edit state and a resource that reads the file
 * again after changes. SessionInfo has the session's id as its key, so another session mounts new
 * fields and no typed text, resource or file list is carried over.
 */
import { atom, useAtomValue } from 'jotai';
import { type ReactNode, useEffect, useId, useRef, useState } from 'react';
import { z } from 'zod';
import { notesEditsAtomFamily } from '@/atoms/edits.ts';
import { createResource, useResource } from '@/atoms/resource.ts';
import { renameSession } from '@/atoms/session-commands.ts';
import { getSessionMeta, type SessionMeta, sessionMetaAtomFamily } from '@/atoms/sessions.ts';
import { Input } from '@/components/ui/input.tsx';
import { Label } from '@/components/ui/label.tsx';
import { PanelHeader } from '@/components/ui/panel-header.tsx';
import { ResizeHandle } from '@/components/ui/resize-handle.tsx';
import { Textarea } from '@/components/ui/textarea.tsx';
import { useDelayedSave } from '@/hooks/delayed-save.ts';
import { useEditedFields } from '@/hooks/use-edited-fields.ts';
import { t } from '@/i18n/index.ts';
import * as storage from '@/lib/local-storage.ts';
import { SessionFilesSection } from './session-files-section.tsx';

const DEFAULT_METADATA_HEIGHT = 250;
/**
 * Also wins over MIN_FILES_HEIGHT when there is not enough room for both.
 */
const MIN_METADATA_HEIGHT = 120;
const MIN_FILES_HEIGHT = 80;

/**
 * A function, so that the texts are looked up during each render and not once when the module
 * loads.
 */
const texts = () => t((all) => all.sessionInfo);

/** The content of the right sidebar: a session's name, its notes, and the files in its folder. */
export function SessionMetadataPanel({ sessionId, closeButton }: { sessionId?: string; closeButton?: ReactNode }) {
  // A hook cannot be skipped, so the atom is read even without an id. The id is tested again below
  // to choose between the two messages.
  const session = useAtomValue(sessionMetaAtomFamily(sessionId ?? ''));
  return (
    <div className="flex h-full flex-col">
      <PanelHeader title={texts().chatInfo} actions={closeButton} compensateForStoplight={false} />
      {session ? (
        <SessionInfo key={session.id} session={session} />
      ) : (
        <p className="m-auto px-4 text-center text-sm text-muted-foreground">
          {sessionId ? texts().loadingSession : texts().noSessionSelected}
        </p>
      )}
    </div>
  );
}

function SessionInfo({ session }: { session: SessionMeta }) {
  const key = storage.KEYS.sessionInfoMetadataHeight;
  // The height the user chose, which can be more than what fits now. It is stored only when the
  // handle commits, not during the drag.
  const [wantedHeight, setHeight] = useState(() => storage.get(key, z.number(), DEFAULT_METADATA_HEIGHT));
  // The window's height is a first guess, until the observer reports the real height of the box.
  const [room, setRoom] = useState(window.innerHeight);
  const boxRef = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const sizes = new ResizeObserver(([entry]) => entry && setRoom(entry.contentRect.height));
    if (boxRef.current) sizes.observe(boxRef.current);
    return () => sizes.disconnect();
  }, []);
  // With a room of 600, the upper box can take 520. With a room of 150, 70 would be too little, so
  // the minimum of 120 applies.
  const maxHeight = Math.max(MIN_METADATA_HEIGHT, room - MIN_FILES_HEIGHT);
  // The wanted height itself is not reduced. If 400 is wanted in a room of 300, the box gets 220,
  // and it returns to 400 when the room grows to 600.
  const height = Math.min(wantedHeight, maxHeight);

  return (
    <div ref={boxRef} className="flex min-h-0 flex-1 flex-col">
      <div className="flex shrink-0 flex-col gap-4 overflow-y-auto px-4 pt-1 pb-4" style={{ height }}>
        <NameField session={session} />
        <NotesField sessionId={session.id} />
      </div>
      <ResizeHandle
        axis="y"
        hasLine
        label="メモとファイルの境界"
        value={height}
        min={MIN_METADATA_HEIGHT}
        max={maxHeight}
        onChange={setHeight}
        onCommit={(chosen) => storage.set(key, chosen)}
      />
      <SessionFilesSection sessionId={session.id} />
    </div>
  );
}

function NameField({ session }: { session: SessionMeta }) {
  const id = useId();
  // While the user edits the name, the field shows the typed text. The stored name has no space at its end, so it would
  // remove a space that was just typed. It would also interrupt the input method.
  const [typed, setTyped] = useState<string | null>(null);
  // An empty name is not saved, so the old one shows again after the field loses the focus. The
  // session is looked up when the save runs, because it may be gone by then.
  const { schedule, flush } = useDelayedSave(async (text) => {
    if (text.trim() && getSessionMeta(session.id)) await renameSession(session.id, text.trim());
  });
  return (
    <div className="space-y-1.5">
      <Label htmlFor={id} className="text-xs text-muted-foreground">
        {texts().name}
      </Label>
      <Input
        id={id}
        value={typed ?? session.name ?? ''}
        placeholder={texts().untitled}
        onFocus={({ target }) => setTyped(target.value)}
        onChange={({ target }) => {
          setTyped(target.value);
          // Saves the new text from the event, since typed still has the old value in this render.
          schedule(target.value);
        }}
        onBlur={() => {
          // Hands over the waiting text first; then the field follows the stored name again.
          flush();
          setTyped(null);
        }}
      />
    </div>
  );
}

function NotesField({ sessionId }: { sessionId: string }) {
  const id = useId();
  // The initializer runs once per mount. A new resource in each render would lose the loaded
  // notes.
  const [resource] = useState(() => createNotesResource(sessionId));
  const { value: stored, reload } = useResource(resource);
  const { form, change, leave } = useEditedFields({
    editsAtom: notesEditsAtomFamily(sessionId),
    stored,
    // Sends the notes that were read together with the new ones, with an empty text for a missing
    // value. The reload runs only if the save succeeds, and brings the stored value up to date.
    async save({ notes = '' }, read) {
      await window.appBridge.setSessionNotes(sessionId, notes, read.notes ?? '');
      await reload();
    },
    failureTitle: 'メモを保存できませんでした',
  });
  return (
    <div className="flex flex-1 flex-col gap-1.5">
      <Label htmlFor={id} className="text-xs text-muted-foreground">
        {texts().notes}
      </Label>
      <Textarea
        id={id}
        className="field-sizing-fixed flex-1 resize-none"
        spellCheck={false}
        disabled={!form}
        value={form?.notes ?? ''}
        placeholder={form ? texts().addNotes : texts().loading}
        // Starts an edit, so that no change from outside moves the caret while the field has the focus.
        onFocus={({ target }) => change({ notes: target.value })}
        onChange={({ target }) => change({ notes: target.value })}
        onBlur={leave}
      />
    </div>
  );
}

/** The notes are in a file in the session's folder. Other windows and the agent can change that file too. */
function createNotesResource(sessionId: string) {
  // The value is undefined until the first load, and the field is disabled while there is no form.
  return createResource<{ notes: string } | undefined>({
    name: 'the notes',
    keyAtom: atom(sessionId),
    initial: undefined,
    // The object around the text keeps empty notes apart from notes that are not loaded yet.
    load: async () => ({ notes: await window.appBridge.getSessionNotes(sessionId) }),
    // The event is raised for other sessions too, so the id is compared. The result of the
    // subscription is handed back to the resource.
    subscribe: (reload) => window.appBridge.onSessionFilesChanged((id) => id === sessionId && reload()),
  });
}
