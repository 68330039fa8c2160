import type { DiffViewerSettings } from '@zorva-agent/core';
import { PenLine, Search } from 'lucide-react';
import { usePlatform } from '../context/platform.tsx';
import { isPlanFilePath } from '../lib/file-kinds.ts';
import { FullscreenOverlayBase } from '../overlay/fullscreen-overlay-base.tsx';
import { ImagePreviewOverlay } from '../overlay/image-overlay.tsx';
import { MultiDiffPreviewOverlay } from '../overlay/multi-diff-overlay.tsx';
import { PDFPreviewOverlay } from '../overlay/pdf-overlay.tsx';
import {
  CodePreviewOverlay,
  GenericOverlay,
  JSONPreviewOverlay,
  TerminalPreviewOverlay,
} from '../overlay/tool-overlays.tsx';
import { detectLanguage } from '../tools/results.ts';
import { ErrorBoundary } from '../ui/error-boundary.tsx';
import { DocumentFormattedMarkdownOverlay } from './document-overlay.tsx';
import type { OverlayState } from './overlay-state.ts';

interface Props {
  overlay: OverlayState | null;
  onClose: () => void;
  /** Handlers for the links in a document. By default, those of the platform are used. */
  onOpenFile?: (path: string) => void;
  onOpenUrl?: (url: string) => void;
  diffViewerSettings?: Partial<DiffViewerSettings>;
  onDiffViewerSettingsChange?: (settings: DiffViewerSettings) => void;
}

const FAILURE = { label: 'プレビューの失敗', message: 'この内容を表示できませんでした。' };

export function OverlayHost(props: Props) {
  const { overlay, onClose } = props;
  if (!overlay) return null;
  return (
    <ErrorBoundary
      name="OverlayHost"
      resetKey={overlay}
      fallback={<FullscreenOverlayBase isOpen onClose={onClose} title="Preview" error={FAILURE} />}
    >
      <OverlayOfKind {...props} overlay={overlay} />
    </ErrorBoundary>
  );
}

function OverlayOfKind({ overlay, onClose, onOpenFile, onOpenUrl, ...diffProps }: Props & { overlay: OverlayState }) {
  const platform = usePlatform();
  const frame = { isOpen: true, onClose };
  const links = { onOpenFile: onOpenFile ?? platform.onOpenFile, onOpenUrl: onOpenUrl ?? platform.onOpenUrl };

  switch (overlay.type) {
    case 'code':
      return <CodePreviewOverlay {...frame} {...overlay} />;
    case 'terminal':
      return <TerminalPreviewOverlay {...frame} {...overlay} />;
    case 'json':
      return <JSONPreviewOverlay {...frame} {...overlay} />;
    case 'multi-diff':
      return <MultiDiffPreviewOverlay {...frame} {...overlay} {...diffProps} />;
    case 'image':
      return <ImagePreviewOverlay {...frame} {...overlay} loadDataUrl={platform.onReadFileDataUrl} />;
    case 'pdf':
      return (
        <PDFPreviewOverlay {...frame} items={[{ src: overlay.filePath }]} loadPdfData={platform.onReadFileBinary} />
      );
    case 'generic':
      if (detectLanguage(overlay.content) !== 'markdown') return <GenericOverlay {...frame} {...overlay} />;
      return (
        <DocumentFormattedMarkdownOverlay
          {...frame}
          {...links}
          content={overlay.content}
          error={overlay.error}
          errorLabel="Tool Failed"
        />
      );
    case 'document': {
      const { toolName, filePath = '' } = overlay;
      const isWrite = toolName === 'Write';
      return (
        <DocumentFormattedMarkdownOverlay
          key={filePath}
          {...frame}
          {...links}
          {...overlay}
          typeBadge={toolName ? { icon: isWrite ? PenLine : Search, label: toolName } : undefined}
          variant={isPlanFilePath(filePath) ? 'plan' : 'response'}
          errorLabel={`${isWrite ? 'Write' : toolName ? 'Tool' : 'Read'} Failed`}
        />
      );
    }
  }
}
