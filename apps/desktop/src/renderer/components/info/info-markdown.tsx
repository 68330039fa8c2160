/*
 * Shows Markdown text in a block that can scroll and, on request, open as a full document. One set
 * of platform actions, bound to the folder of the text, serves the provider, the inline text and
 * the overlay, so links are opened by the same handlers in both views.
 */
import { DocumentFormattedMarkdownOverlay } from '@zorva-agent/ui/chat/document-overlay.tsx';
import { PlatformProvider } from '@zorva-agent/ui/context/platform.tsx';
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { Markdown } from '@zorva-agent/ui/markdown/markdown.tsx';
import { FullscreenButton, SHOWN_ON_HOVER } from '@zorva-agent/ui/ui/buttons.tsx';
import { useMemo, useState } from 'react';
import { platformActionsIn } from '@/hooks/useLinkInterceptor.ts';

export interface Info_MarkdownProps {
  children: string;
  /** The folder of the text's file. Relative links and images start there. */
  folder: string;
  /**
   * In pixels. It limits the inline text only and is not passed to the overlay.
   */
  maxHeight?: number;
  mode?: 'minimal' | 'full';
  fullscreen?: boolean;
  className?: string;
}

export function Info_Markdown({ children: text, folder, maxHeight, mode, fullscreen, className }: Info_MarkdownProps) {
  const [isOpen, setOpen] = useState(false);
  // Keeps the same actions object between renders until the folder changes.
  const actions = useMemo(() => platformActionsIn(folder), [folder]);
  const { onOpenUrl, onOpenFile } = actions;
  // True for one to three # signs followed by white space, also after blank lines. "## Setup"
  // matches, while "#### Setup" and "#setup" do not. Text without such a start gets 4px more
  // padding at the top.
  const beginsWithHeading = /^\s*#{1,3}\s/.test(text);
  return (
    <PlatformProvider actions={actions}>
      <div className={cn('group/block relative', className)}>
        {/* The padding must be inside the scrolling element. Outside it, inline code in the last line would not
            fit, and the block would get a scroll bar. */}
        <div
          className={cn('overflow-y-auto px-4 py-3', !beginsWithHeading && 'pt-[calc(0.75rem+4px)]')}
          style={{ maxHeight }}
        >
          <Markdown mode={mode} className="text-sm select-text" onUrlClick={onOpenUrl} onFileClick={onOpenFile}>
            {text}
          </Markdown>
        </div>
        {fullscreen && (
          <>
            <FullscreenButton
              className={cn(SHOWN_ON_HOVER, 'absolute top-[8px] right-[8px] bg-background')}
              onClick={() => setOpen(true)}
            />
            <DocumentFormattedMarkdownOverlay
              content={text}
              isOpen={isOpen}
              onClose={() => setOpen(false)}
              onOpenUrl={onOpenUrl}
              onOpenFile={onOpenFile}
            />
          </>
        )}
      </div>
    </PlatformProvider>
  );
}
