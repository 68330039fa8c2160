import type { EditContextKey } from '@/components/chat/edit-popover/edit-contexts.ts';
import { Button } from '@/components/ui/button.tsx';
import { useHasDocs } from '@/hooks/use-services.ts';
import { openDocs, type DocFeature } from '@/lib/doc-links.ts';
import { WorkspaceEditPopover } from '../workspace-edit-popover.tsx';

/** Buttons for an empty list. One opens the documentation, and the other lets an agent add the first item. */
export function LearnOrAdd({
  topic,
  editKey,
  addLabel,
}: {
  topic: DocFeature;
  editKey: EditContextKey;
  addLabel: string;
}) {
  const hasDocs = useHasDocs();
  return (
    <>
      {hasDocs && (
        <Button variant="ghost" size="sm" onClick={() => openDocs(topic)}>
          詳しく見る
        </Button>
      )}
      <WorkspaceEditPopover
        editKey={editKey}
        align="center"
        trigger={
          <Button variant="outline" size="sm">
            {addLabel}
          </Button>
        }
      />
    </>
  );
}
