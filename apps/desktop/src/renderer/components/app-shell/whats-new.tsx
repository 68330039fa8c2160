/*
 * Tells the user about a new release and shows its notes in an overlay. The latest version is
 * fetched when its atom is mounted and compared with a stored one, and the icon has a dot while
 * the two differ. Opening the notes stores the latest version as seen, which removes the dot.
 */
import { DocumentFormattedMarkdownOverlay } from '@zorva-agent/ui/chat/document-overlay.tsx';
import { atom, useAtom, useAtomValue } from 'jotai';
import { Cake } from 'lucide-react';
import { z } from 'zod';
import { store } from '@/atoms/store.ts';
import { storedAtom } from '@/atoms/stored.ts';
import { handleOpenUrl } from '@/hooks/useLinkInterceptor.ts';
import { reportFailure } from '@/lib/failure.ts';
import { KEYS } from '@/lib/local-storage.ts';

const lastSeenVersionAtom = storedAtom(KEYS.whatsNewLastSeenVersion, z.string(), '');

/**
 * Stays undefined until the request succeeds. While it is empty, there is no dot.
 */
const latestVersionAtom = atom<string | null | undefined>(undefined);
latestVersionAtom.onMount = (setVersion) => {
  window.appBridge
    .getLatestReleaseVersion()
    .then(setVersion, (error) => console.error('[AppShell] Failed to get the latest release version:', error));
};

const hasUnseenReleaseNotesAtom = atom((get) => {
  const latest = get(latestVersionAtom);
  return Boolean(latest) && latest !== get(lastSeenVersionAtom);
});

/** The release notes that the overlay shows. Null while the overlay is closed. */
const releaseNotesContentAtom = atom<string | null>(null);

export async function showWhatsNew(): Promise<void> {
  try {
    store.set(releaseNotesContentAtom, await window.appBridge.getReleaseNotes());
    // Runs only once the notes have loaded, so a failed request keeps the dot. An unknown version
    // leaves the stored one unchanged.
    const version = store.get(latestVersionAtom);
    if (version) store.set(lastSeenVersionAtom, version);
  } catch (error) {
    reportFailure('最新情報を開けませんでした', error);
  }
}

export function WhatsNewIcon() {
  const hasUnseen = useAtomValue(hasUnseenReleaseNotesAtom);
  return (
    <>
      <Cake />
      {hasUnseen && (
        <span role="img" aria-label="未読" className="absolute -top-0.5 -right-0.5 size-1.5 rounded-full bg-accent" />
      )}
    </>
  );
}

export function WhatsNewOverlay() {
  const [notes, setNotes] = useAtom(releaseNotesContentAtom);
  // Only null closes the overlay. Empty notes still open it.
  if (notes === null) return null;
  return (
    <DocumentFormattedMarkdownOverlay isOpen content={notes} onClose={() => setNotes(null)} onOpenUrl={handleOpenUrl} />
  );
}
