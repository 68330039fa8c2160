import { HighlightedCode } from '@zorva-agent/ui/code/highlighted-code.tsx';
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { useEffect, useEffectEvent } from 'react';

export interface ShikiCodeEditorProps {
  value: string;
  language?: string;
  onChange?: (value: string) => void;
  readOnly?: boolean;
  /** Called once, when the text is visible. */
  onReady?: () => void;
  placeholder?: string;
  className?: string;
}

/**
 * The class names that the highlighted text and the text area on top of it share, because both must break their lines
 * at the same places.
 */
const layer =
  'col-start-1 row-start-1 min-w-0 p-4 font-mono text-[14px] leading-[1.6] wrap-anywhere whitespace-pre-wrap';

/** Shows highlighted text, with a transparent text area on top of it. */
export function ShikiCodeEditor({
  value,
  language = 'markdown',
  onChange,
  readOnly,
  onReady,
  placeholder,
  className,
}: ShikiCodeEditorProps) {
  const tellReady = useEffectEvent(() => onReady?.());
  useEffect(() => {
    const frame = requestAnimationFrame(() => tellReady());
    return () => cancelAnimationFrame(frame);
  }, []);

  return (
    <div data-slot="code-editor" className={cn('size-full overflow-auto bg-background', className)}>
      <div className="grid min-h-full grid-cols-1">
        <pre aria-hidden className={layer}>
          <HighlightedCode code={value} language={language} />
          {/* Gives an empty last line its height. */}
          <br />
        </pre>
        <textarea
          aria-label={placeholder ?? 'コード'}
          value={value}
          placeholder={placeholder}
          readOnly={readOnly}
          spellCheck={false}
          onChange={(event) => onChange?.(event.target.value)}
          className={cn(layer, 'resize-none overflow-hidden text-transparent caret-foreground outline-hidden')}
        />
      </div>
    </div>
  );
}
