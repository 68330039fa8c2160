/*
 * Shows the text of one file under a header with its path, or a hint while no path is chosen.
 * FileViewer draws the frame, and FileContent loads the file through the app bridge and shows a
 * spinner, the text or an error. The path is also the key of FileContent, so another path mounts a
 * new one and no state of the previous file is carried over.
 */
import { useFile } from '@zorva-agent/ui/lib/use-file.ts';
import { MarkedText } from '@zorva-agent/ui/ui/marked-text.tsx';
import { Spinner } from '@zorva-agent/ui/ui/spinner.tsx';
import { FileText } from 'lucide-react';
import { ScrollArea } from '@/components/ui/scroll-area.tsx';

export function FileViewer({ path }: { path: string | null }) {
  if (!path) {
    return (
      <div className="flex h-full flex-col items-center justify-center gap-1 p-8 text-center text-muted-foreground">
        <FileText className="mb-3 size-16 rounded-2xl bg-foreground/5 p-4" />
        <p className="font-medium text-foreground">No file selected</p>
        <p className="text-sm">Click a file path in the chat to view it here</p>
      </div>
    );
  }
  return (
    <div className="flex h-full flex-col">
      <div className="flex shrink-0 items-center gap-2 border-b px-4 py-2.5 text-muted-foreground">
        <FileText className="size-3.5 shrink-0" />
        <span title={path} className="truncate font-mono text-xs select-all">
          <MarkedText text={path} />
        </span>
      </div>
      <ScrollArea className="min-h-0 flex-1">
        <FileContent key={path} path={path} />
      </ScrollArea>
    </div>
  );
}

function FileContent({ path }: { path: string }) {
  // Look at isLoading first: content and error only decide what is drawn once it is false. The
  // error is compared with undefined, so an empty file still shows as an empty text and not as a
  // failure.
  const { content, error, isLoading } = useFile(path, window.appBridge.readFile, 'Failed to load file');
  if (isLoading) {
    return (
      <p className="flex items-center gap-2 p-4 text-sm text-muted-foreground">
        <Spinner /> Loading content...
      </p>
    );
  }
  return error === undefined ? (
    <pre className="p-4 font-mono text-sm wrap-anywhere whitespace-pre-wrap select-text">{content}</pre>
  ) : (
    <div role="alert" className="p-4 text-sm text-destructive-text">
      <p className="font-medium">Error loading file</p>
      <p className="text-xs">{error}</p>
    </div>
  );
}
