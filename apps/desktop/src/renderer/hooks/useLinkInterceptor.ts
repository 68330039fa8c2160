import { explainFailure } from '@zorva-agent/core/utils';
import type { PlatformActions } from '@zorva-agent/ui/context/platform.tsx';
import { classifyFile } from '@zorva-agent/ui/lib/file-kinds.ts';
import { atom, useAtomValue } from 'jotai';
import { store } from '@/atoms/store.ts';
import { reportFailure } from '@/lib/failure.ts';
import { resolvePath } from '@/lib/resolve-path.ts';

// Decides how a file or a web address opens when the user clicks it.

export interface FilePreviewState {
  filePath: string;
  /**
   * The text to show, or the reason why it cannot be read. Undefined for images and PDFs, because their previews load
   * the file themselves.
   */
  text?: { content: string } | { error: string };
}

const previewAtom = atom<FilePreviewState | null>(null);

/**
 * A number that increases when a preview opens or closes. If it has changed while a file was being read, the file is
 * not shown any more.
 */
let latestChange = 0;

/**
 * Shows the file in the window if there is a preview for its type. Otherwise opens it in the system's default
 * application.
 */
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

/** The file preview of the window. */
export function useLinkInterceptor() {
  return { previewState: useAtomValue(previewAtom), closePreview };
}

/**
 * Returns the actions with which a conversation's components open files and addresses. Relative paths start at
 * `folder`.
 */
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
