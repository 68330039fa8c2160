import { ImageOff } from 'lucide-react';
import { type CSSProperties, useMemo, useState } from 'react';
import { usePlatform } from '../context/platform.tsx';
import { decodeTarget } from '../lib/decode-target.ts';
import { useStableCallback } from '../lib/use-stable-callback.ts';
import { Note } from '../ui/block-frame.tsx';
import { TextButton } from '../ui/buttons.tsx';
import { confineHtml, interceptLink, isTooLarge, remoteImageHosts } from './foreign-documents.ts';
import { lendFont } from './lent-fonts.ts';

interface Props {
  html: string;
  title: string;
  style?: CSSProperties;
  onLoad?: (document: Document) => void;
}

/**
 * Shows a document without running its scripts. The document shares the page's origin only so that the page can read
 * its clicks and its size.
 */
export function HtmlFrame({ html, title, style, onLoad }: Props) {
  const onOpenUrl = useStableCallback(usePlatform().onOpenUrl);
  const [allowedHtml, setAllowedHtml] = useState<string>();
  const loadsImages = allowedHtml === html;
  const isRefused = useMemo(() => isTooLarge(html), [html]);
  const hosts = useMemo(() => remoteImageHosts(html), [html]);
  const confined = useMemo(() => confineHtml(isRefused ? '' : html, loadsImages), [html, isRefused, loadsImages]);

  const adopt = (frame: HTMLIFrameElement) => {
    const inner = frame.contentDocument;
    if (!inner) return;
    const follow = (event: MouseEvent) => {
      const target = interceptLink(event, onOpenUrl);
      if (target?.startsWith('#')) scrollToFragment(inner, decodeTarget(target.slice(1)));
    };
    // Listens on the window instead of the document. An element such as `<img name="addEventListener">` would hide the
    // document's own method.
    frame.contentWindow?.addEventListener('click', follow);
    frame.contentWindow?.addEventListener('auxclick', follow);
    frame.contentWindow?.addEventListener('keydown', ({ key }) => {
      // Passes Escape on to the page, because this key closes the overlay around the frame.
      if (key === 'Escape') frame.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));
    });
    onLoad?.(inner);
    void lendFont(inner).then((isLent) => {
      // Calls `onLoad` again, because the new font changes the size of the document.
      if (isLent && frame.contentDocument === inner) onLoad?.(inner);
    });
  };

  return (
    <>
      {isRefused && <Note isError>文書が大きすぎるため、プレビューできません</Note>}
      {hosts.length > 0 && !loadsImages && !isRefused && (
        <div className="flex items-center gap-2 border-b bg-foreground-3 py-1 pr-1 pl-3 text-[12px] text-muted-foreground">
          <ImageOff className="size-[13px] shrink-0" />
          <span title={hosts.join('\n')} className="flex-1 truncate">
            {hosts.join(', ')} の画像は読み込まれていません
          </span>
          <TextButton className="text-foreground" onClick={() => setAllowedHtml(html)}>
            画像を読み込む
          </TextButton>
        </div>
      )}
      <iframe
        // Each text gets a new frame. A new text in the same frame would add a step to the window's history.
        key={confined}
        title={title}
        hidden={isRefused}
        sandbox="allow-same-origin"
        srcDoc={confined}
        style={style}
        className="block w-full bg-white scheme-light"
        onLoad={(event) => adopt(event.currentTarget)}
      />
    </>
  );
}

function scrollToFragment(inner: Document, name: string): void {
  const target = name ? (inner.getElementById(name) ?? inner.getElementsByName(name)[0]) : inner.body;
  target?.scrollIntoView({ block: 'start' });
}
