import { FolderClosed, House } from 'lucide-react';

export const Icon_Folder = FolderClosed;
export const Icon_Home = House;

const EMOJI_PREFIX = 'emoji:';

/** An icon that comes as data: an image's address, or an emoji with or without its prefix. */
export function DataIcon({ icon }: { icon: string }) {
  if (/^(https?:\/\/|data:)/.test(icon))
    return <img src={icon} alt="" draggable={false} className="size-[12px] shrink-0 rounded-[2px]" />;
  return (
    <span aria-hidden className="inline-flex size-[12px] shrink-0 items-center justify-center text-[10px] leading-none">
      {icon.startsWith(EMOJI_PREFIX) ? icon.slice(EMOJI_PREFIX.length) : icon}
    </span>
  );
}
