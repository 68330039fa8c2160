import { CodeText } from '../code/code-viewer.tsx';
import { cn } from '../lib/cn.ts';
import { Markdown } from '../markdown/markdown.tsx';
import { addsToError, failure } from '../overlay/fullscreen-overlay-base.tsx';
import type { OverlayTypeBadge } from '../overlay/overlay-header.tsx';
import { OVERLAY_CARD, type OverlayProps, PreviewOverlay } from '../overlay/preview-overlay.tsx';
import { PlanStrip } from '../ui/plan-strip.tsx';
import { MAX_FORMATTED_LENGTH } from './overlay-state.ts';

interface Props extends OverlayProps {
  content: string;
  variant?: 'response' | 'plan';
  filePath?: string;
  title?: string;
  typeBadge?: OverlayTypeBadge;
  error?: string;
  errorLabel?: string;
  onOpenUrl?: (url: string) => void;
  onOpenFile?: (path: string) => void;
}

export function DocumentFormattedMarkdownOverlay({
  content,
  variant,
  error,
  errorLabel = 'Write Failed',
  onOpenUrl,
  onOpenFile,
  ...frame
}: Props) {
  return (
    <PreviewOverlay {...frame} copyContent={content} error={failure(errorLabel, error)}>
      {addsToError(content, error) && (
        <div className="px-6 py-4">
          <div className={cn(OVERLAY_CARD, 'mx-auto max-w-[960px]')}>
            {variant === 'plan' && <PlanStrip />}
            {content.length > MAX_FORMATTED_LENGTH ? (
              <CodeText code={content} />
            ) : (
              <Markdown
                className="px-[40px] py-[32px] text-sm select-text"
                hideFirstMermaidExpand={false}
                onUrlClick={onOpenUrl}
                onFileClick={onOpenFile}
              >
                {content}
              </Markdown>
            )}
          </div>
        </div>
      )}
    </PreviewOverlay>
  );
}
