import { OverlayHost } from '@zorva-agent/ui/chat/overlay-host.tsx';
import { fileOverlay } from '@zorva-agent/ui/chat/overlay-state.ts';
import { PlatformProvider } from '@zorva-agent/ui/context/platform.tsx';
import { useMemo } from 'react';
import { platformActionsIn, useLinkInterceptor } from '@/hooks/useLinkInterceptor.ts';
import { resolvePath } from '@/lib/resolve-path.ts';

/** Shows the file that the user has opened, in the full window. */
export function FilePreviewRenderer() {
  const { previewState: preview, closePreview } = useLinkInterceptor();
  const overlay = useMemo(() => preview && fileOverlay(preview.filePath, preview.text), [preview]);
  // Relative links and images of a document start at the document's folder.
  const actions = useMemo(
    () => platformActionsIn(preview ? resolvePath('..', preview.filePath) : undefined),
    [preview],
  );
  return (
    <PlatformProvider actions={actions}>
      <OverlayHost
        overlay={overlay}
        onClose={closePreview}
        onOpenFile={actions.onOpenFile}
        onOpenUrl={actions.onOpenUrl}
      />
    </PlatformProvider>
  );
}
