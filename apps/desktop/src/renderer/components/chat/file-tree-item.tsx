/*
 * Draws one row of a file tree and renders itself again for the children of a folder. Which
 * folders are open is not kept in the row: expanded and onToggle come from the owner and are
 * passed down unchanged, so the whole tree shares one list of paths. A click toggles a folder that
 * has children and opens anything else; a double click opens such a folder. A file's row shows an
 * icon, with a thumbnail on top of it if the extension allows one and the image loads.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { classifyFile, getFileExtension } from '@zorva-agent/ui/lib/file-kinds.ts';
import { MarkedText } from '@zorva-agent/ui/ui/marked-text.tsx';
import { ChevronRight, File, FileCode, FileText, Folder, FolderOpen, Image } from 'lucide-react';
import { useState } from 'react';
import { AnimatedCollapsibleContent } from '@/components/ui/collapsible.tsx';
import { handleOpenFile, openFileExternal } from '@/hooks/useLinkInterceptor.ts';
import type { SessionFile } from '../../../shared/records.ts';

const ICONS = { markdown: FileText, image: Image, code: FileCode, json: FileCode, text: File, pdf: File };

/**
 * The entries are in lower case and have no dot. A new one must have the form that
 * getFileExtension returns, or it never matches.
 */
const PREVIEWABLE_EXTENSIONS = new Set('png jpg jpeg gif webp bmp tiff tif ico heic heif pdf svg psd ai'.split(' '));

/**
 * Limits the delay in long folders: the child at index 4 waits 4 * 25 = 100 ms, and those from
 * index 20 on all wait 500 ms.
 */
const STAGGERED_ROWS = 20;
const STAGGER_MS = 25;

interface FileTreeItemProps {
  file: SessionFile;
  /** The paths of the open folders. */
  expanded: readonly string[];
  onToggle(path: string): void;
  /** Slides the row in after this many milliseconds. Without a delay, the row appears at once. */
  delay?: number;
}

export function FileTreeItem({ file, expanded, onToggle, delay }: FileTreeItemProps) {
  // An empty folder has nothing to expand, so it gets no aria-expanded and a click opens it, as
  // for a file.
  const children = file.type === 'directory' ? file.children : [];
  const isExpandable = children.length > 0;
  const isExpanded = expanded.includes(file.path);
  const open = () => (file.type === 'file' ? handleOpenFile(file.path) : openFileExternal(file.path));
  const kind = file.type === 'file' ? formatFileSize(file.size) : 'Directory';
  // Stays true after the first toggle in this row. Folders that are already open when the tree
  // mounts show their children without the slide.
  const [wasToggled, setToggled] = useState(false);
  const toggle = () => {
    setToggled(true);
    onToggle(file.path);
  };
  const FolderIcon = isExpanded ? FolderOpen : Folder;

  return (
    <li className={cn(delay !== undefined && 'conversation-slide-in')} style={{ animationDelay: `${delay ?? 0}ms` }}>
      <button
        type="button"
        aria-expanded={isExpandable ? isExpanded : undefined}
        title={`${file.path}\n${kind}\n\nClick to ${isExpandable ? 'expand' : 'reveal'}, double-click to open`}
        // A double click must not open a file twice.
        onClick={({ detail }) => (isExpandable ? toggle() : detail < 2 && open())}
        onDoubleClick={isExpandable ? open : undefined}
        className="group focus-ring flex w-full items-center gap-2 rounded-[6px] px-2 py-[5px] text-left text-[13px] hover:bg-foreground/4"
      >
        <span className="grid size-[14px] shrink-0 text-muted-foreground *:col-start-1 *:row-start-1 *:size-[14px] *:transition *:duration-200">
          {file.type === 'file' ? (
            <FileThumbnail key={file.size} path={file.path} />
          ) : (
            <>
              <FolderIcon className="group-hover:opacity-0" />
              <ChevronRight className={cn('opacity-0 group-hover:opacity-100', isExpanded && 'rotate-90')} />
            </>
          )}
        </span>
        <span className="truncate">
          <MarkedText text={file.name} />
        </span>
      </button>
      <AnimatedCollapsibleContent isOpen={isExpandable && isExpanded}>
        <ul className="ml-[14px] border-l pt-[2px] pb-[4px] pl-[5px]">
          {children.map((child, index) => (
            <FileTreeItem
              key={child.path}
              file={child}
              expanded={expanded}
              onToggle={onToggle}
              delay={wasToggled ? Math.min(index, STAGGERED_ROWS) * STAGGER_MS : undefined}
            />
          ))}
        </ul>
      </AnimatedCollapsibleContent>
    </li>
  );
}

function FileThumbnail({ path }: { path: string }) {
  // The initial value is read only on mount. The row uses the file's size as the key, so a file
  // that changes its size starts again with 'loading'. An image that fails goes to 'none', which
  // removes it and leaves the icon.
  const [state, setState] = useState(PREVIEWABLE_EXTENSIONS.has(getFileExtension(path)) ? 'loading' : 'none');
  const Icon = ICONS[classifyFile(path).type ?? 'text'];
  return (
    <>
      <Icon className={cn(state === 'loaded' && 'opacity-0')} />
      {state !== 'none' && (
        <img
          alt=""
          loading="lazy"
          src={`thumbnail://thumb/${encodeURIComponent(path)}`}
          onLoad={() => setState('loaded')}
          onError={() => setState('none')}
          className={cn('rounded-[2px] object-cover', state !== 'loaded' && 'opacity-0')}
        />
      )}
    </>
  );
}

/**
 * 1023 gives "1023 B", 1536 gives "1.5 KB" and 1048576 gives "1.0 MB". There is no larger unit
 * than MB.
 */
function formatFileSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  return bytes < 1024 ** 2 ? `${(bytes / 1024).toFixed(1)} KB` : `${(bytes / 1024 ** 2).toFixed(1)} MB`;
}
