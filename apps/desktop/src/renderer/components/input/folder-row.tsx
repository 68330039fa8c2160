/*
 * Draws the inside of a folder's row: icon, name and muted place, where name and place are
 * truncated together.
 */
import { Folder } from 'lucide-react';

export function FolderRow({ name, place }: { name: string; place: string }) {
  return (
    <>
      <Folder className="size-3.5 shrink-0 text-muted-foreground" strokeWidth={1.75} />
      <span className="min-w-0 flex-1 truncate">
        {name}
        <span className="ml-1.5 text-xs text-muted-foreground">{place}</span>
      </span>
    </>
  );
}
