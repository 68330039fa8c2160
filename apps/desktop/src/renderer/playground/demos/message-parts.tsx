/*
 * Draws small pieces of a conversation from plain text: an assistant bubble with Markdown, a
 * status line with a spinner, and a labelled divider. They hold no state and depend just on their
 * properties.
 */
import { CollapsibleMarkdownProvider } from '@zorva-agent/ui/markdown/collapsible-sections.tsx';
import { Markdown } from '@zorva-agent/ui/markdown/markdown.tsx';
import { Spinner } from '@zorva-agent/ui/ui/spinner.tsx';
import { ExternalLink } from 'lucide-react';

/**
 * The button is hidden by opacity alone, so it can still take keyboard focus, and focus-visible
 * then reveals it without a pointer. The wide right padding keeps text from running under it.
 */
export function AssistantMessage({ content }: { content: string }) {
  return (
    <div className="group relative w-fit max-w-4/5 rounded-[8px] bg-background py-3 pr-9 pl-4 shadow-minimal">
      <button
        type="button"
        title="Open in new window"
        className="focus-ring absolute top-2 right-2 rounded-[6px] p-1 text-muted-foreground opacity-0 group-hover:opacity-100 focus-visible:opacity-100"
      >
        <ExternalLink className="size-3.5" />
      </button>
      <CollapsibleMarkdownProvider>
        <Markdown mode="minimal" collapsible className="text-sm">
          {content}
        </Markdown>
      </CollapsibleMarkdownProvider>
    </div>
  );
}

export function StatusMessage({ content }: { content: string }) {
  return (
    <div className="flex items-center gap-2 px-3 py-1 text-sm text-muted-foreground">
      <Spinner className="text-[10px]" />
      {content}
    </div>
  );
}

/**
 * Both rules grow equally, which keeps the label centred whatever its length.
 */
export function CompactionDivider({ label = 'Conversation Compacted' }: { label?: string }) {
  return (
    <div className="flex items-center gap-3 px-3 py-8 text-sm text-muted-foreground select-none">
      <hr className="flex-1" />
      {label}
      <hr className="flex-1" />
    </div>
  );
}
