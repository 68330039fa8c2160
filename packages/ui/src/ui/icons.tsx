import { FolderClosed, House } from 'lucide-react';
import { type ReactNode, useState } from 'react';

export const Icon_Folder = FolderClosed;
export const Icon_Home = House;

const EMOJI_PREFIX = 'emoji:';

/** Draws an icon that is given as a text: an image's address, or an emoji with or without its prefix. */
export function DataIcon({ icon, fallback }: { icon: string; fallback: ReactNode }) {
  if (/^(https?:\/\/|data:)/.test(icon)) return <ImageIcon key={icon} src={icon} fallback={fallback} />;
  return (
    <span aria-hidden className="inline-flex size-[12px] shrink-0 items-center justify-center text-[10px] leading-none">
      {icon.startsWith(EMOJI_PREFIX) ? icon.slice(EMOJI_PREFIX.length) : icon}
    </span>
  );
}

/** Shows the fallback until the image is loaded. If the image cannot be loaded, the fallback stays. */
function ImageIcon({ src, fallback }: { src: string; fallback: ReactNode }) {
  const [isLoaded, setLoaded] = useState(src.startsWith('data:'));
  return (
    <>
      {!isLoaded && fallback}
      <img
        // Also checks at once whether the image is loaded, because an image from the page's cache should appear in the
        // first frame.
        ref={(image) => {
          if (image?.complete && image.naturalWidth > 0) setLoaded(true);
        }}
        src={src}
        alt=""
        hidden={!isLoaded}
        draggable={false}
        className="size-[12px] shrink-0 rounded-[2px]"
        onLoad={() => setLoaded(true)}
        onError={() => setLoaded(false)}
      />
    </>
  );
}
