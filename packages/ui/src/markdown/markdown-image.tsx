import { Image, ImageOff } from 'lucide-react';
import { type ComponentProps, type MouseEvent, useState } from 'react';
import { usePlatform } from '../context/platform.tsx';
import { cn } from '../lib/cn.ts';
import { decodeTarget } from '../lib/decode-target.ts';
import { useFile } from '../lib/use-file.ts';

const PLACEHOLDER =
  'inline-flex max-w-full items-center gap-1.5 rounded-[6px] border bg-foreground/2 px-2 py-1 align-middle text-[12px] text-muted-foreground [&>svg]:size-[13px] [&>svg]:shrink-0';

/**
 * Loads a remote image only after a click. Its address can send data to a stranger, because a web page can tell the
 * agent which address to write.
 */
export function MarkdownImage({ src = '', alt = '', title, width, height }: ComponentProps<'img'>) {
  const [allowed, setAllowed] = useState<string>();
  const [failed, setFailed] = useState<string>();
  const remote = remoteAddress(src);
  const isData = /^data:/i.test(src);
  const path = remote || isData ? undefined : decodeTarget(src.replace(/^file:\/\/(\/(?=[a-z]:))?/i, ''));
  const file = useFile(path, usePlatform().onReadFileDataUrl, 'Failed to load image');

  if (remote && allowed !== src) {
    const allow = (event: MouseEvent) => {
      // The image may be inside a link, which must not open.
      event.preventDefault();
      event.stopPropagation();
      setAllowed(src);
    };
    return (
      <button
        type="button"
        title={remote.href}
        className={cn(PLACEHOLDER, 'focus-ring cursor-pointer hover:text-foreground')}
        onClick={allow}
      >
        <Image />
        <span className="break-all">{remote.host} の画像を読み込む</span>
        {alt && <span className="truncate opacity-70">· {alt}</span>}
      </button>
    );
  }
  const address = isData ? src : (remote?.href ?? file.content);
  if (address && failed !== src) {
    return (
      <img
        src={address}
        alt={alt}
        title={title}
        width={width}
        height={height}
        referrerPolicy="no-referrer"
        onError={() => setFailed(src)}
      />
    );
  }
  return (
    <span title={file.error} className={PLACEHOLDER}>
      {file.isLoading ? <Image /> : <ImageOff />}
      <span className="truncate">{alt || path || remote?.host || 'Image'}</span>
    </span>
  );
}

function remoteAddress(src: string): URL | undefined {
  const address = src.startsWith('//') ? `https:${src}` : src;
  return /^https?:/i.test(address) && URL.canParse(address) ? new URL(address) : undefined;
}
