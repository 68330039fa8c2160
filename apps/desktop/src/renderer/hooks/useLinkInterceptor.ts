import { explainFailure } from '@zorva-agent/core/utils';
import type { PlatformActions } from '@zorva-agent/ui/context/platform.tsx';
import { classifyFile } from '@zorva-agent/ui/lib/file-kinds.ts';
import { atom, useAtomValue } from 'jotai';
import { store } from '@/atoms/store.ts';
import { reportFailure } from '@/lib/failure.ts';
import { resolvePath } from '@/lib/resolve-path.ts';

// Every file and address that the user opens in a window comes through here.

export interface FilePreviewState {
  filePath: string;
  /** Pictures and PDFs have none: their previews load them. */
  text?: { content: string } | { error: string };
}

const previewAtom = atom<FilePreviewState | null>(null);

/** Counts openings and closings, so that a slow read replaces nothing that came after it. */
let latestChange = 0;

/** Shows a file in the window if its kind has a preview, and otherwise in the system's application. */
export function handleOpenFile(filePath: string): void {
  const { type } = classifyFile(filePath);
  if (!type) return openFileExternal(filePath);
  const change = ++latestChange;
  const show = (text?: FilePreviewState['text']) => {
    if (change === latestChange) store.set(previewAtom, { filePath, text });
  };
  if (type === 'image' || type === 'pdf') return show();
  window.appBridge.readFile(filePath).then(
    (content) => show({ content }),
    (error: unknown) => show({ error: explainFailure(error, 'Failed to read file') }),
  );
}

export function openFileExternal(path: string): void {
  window.appBridge.openFile(path).catch((error) => reportFailure('ファイルを開けませんでした', error));
}

export function handleOpenUrl(url: string): void {
  window.appBridge.openUrl(url).catch((error) => reportFailure('リンクを開けませんでした', error));
}

function closePreview(): void {
  latestChange++;
  store.set(previewAtom, null);
}

/** The window's one file preview. */
export function useLinkInterceptor() {
  return { previewState: useAtomValue(previewAtom), closePreview };
}

/** What the conversation's components may ask of the window. Relative paths start at the folder. */
export function platformActionsIn(folder?: string): Required<PlatformActions> {
  const resolve = (path: string) => resolvePath(path, folder);
  return {
    onOpenFile: (path) => handleOpenFile(resolve(path)),
    onOpenFileExternal: (path) => openFileExternal(resolve(path)),
    onOpenUrl: handleOpenUrl,
    onReadFile: (path) => window.appBridge.readFile(resolve(path)),
    onReadFileBinary: (path) => window.appBridge.readFileBinary(resolve(path)),
    onReadFileDataUrl: (path) => window.appBridge.readFileDataUrl(resolve(path)),
    onRevealInFinder: (path) => {
      window.appBridge.showInFolder(resolve(path)).catch((error) => reportFailure('フォルダを開けませんでした', error));
    },
    onSetTrafficLightsVisible: (isVisible) => void window.appBridge.setTrafficLightsVisible(isVisible),
  };
}

export const platformActions = platformActionsIn();
