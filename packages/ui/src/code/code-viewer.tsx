import { useMemo } from 'react';
import { cn } from '../lib/cn.ts';
import { languageFromFilePath } from '../lib/file-kinds.ts';
import { CODE_FONT } from './code-block.tsx';
import { HighlightedCode } from './highlighted-code.tsx';

export interface ShikiCodeViewerProps {
  code: string;
  /** Without it, the path's ending decides. */
  language?: string;
  filePath?: string;
  startLine?: number;
  className?: string;
}

/** A file's text with its line numbers. */
export function ShikiCodeViewer({ code, language, filePath = '', startLine = 1, className }: ShikiCodeViewerProps) {
  const numbers = useMemo(
    () =>
      code
        .split('\n')
        .map((_, index) => startLine + index)
        .join('\n'),
    [code, startLine],
  );
  return (
    <div
      className={cn('size-full overflow-auto bg-background outline-hidden', className)}
      data-scrolls-itself
      tabIndex={0}
    >
      <div className="flex min-h-full w-max min-w-full">
        <pre
          aria-hidden
          className={cn(
            CODE_FONT,
            'sticky left-0 min-w-[60px] border-r bg-background px-3 py-4 text-right text-foreground/30 select-none',
          )}
        >
          {numbers}
        </pre>
        <pre className={cn(CODE_FONT, 'p-4 select-text')}>
          <HighlightedCode code={code} language={language ?? languageFromFilePath(filePath)} />
        </pre>
      </div>
    </div>
  );
}
