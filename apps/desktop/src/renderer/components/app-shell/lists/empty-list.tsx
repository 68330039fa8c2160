/*
 * Provides the layout for a list without entries, and a pair of buttons that fits into it. The
 * layout places its children below the icon, title and description, so the caller decides which
 * actions to offer. The buttons open the documentation or a popover for an edit.
 */
import type { ReactNode } from 'react';
import type { EditContextKey } from '@/components/chat/edit-popover/edit-contexts.ts';
import { Button } from '@/components/ui/button.tsx';
import { Empty, EmptyContent, EmptyDescription, EmptyHeader, EmptyMedia, EmptyTitle } from '@/components/ui/empty.tsx';
import { openDocs, type DocFeature } from '@/lib/docs.ts';
import { WorkspaceEditPopover } from '../workspace-edit-popover.tsx';

interface EmptyListProps {
  icon: ReactNode;
  title: string;
  description: string;
  /** What one can do about it. */
  children: ReactNode;
}

export function EmptyList({ icon, title, description, children }: EmptyListProps) {
  return (
    <Empty className="flex-1">
      <EmptyHeader>
        <EmptyMedia variant="icon">{icon}</EmptyMedia>
        <EmptyTitle>{title}</EmptyTitle>
        <EmptyDescription>{description}</EmptyDescription>
      </EmptyHeader>
      <EmptyContent>{children}</EmptyContent>
    </Empty>
  );
}

/** Read about it, or have an agent add the first one. */
export function LearnOrAdd({
  topic,
  editKey,
  addLabel,
}: {
  topic: DocFeature;
  /**
   * Goes to the popover unchanged and must belong to the same kind of item as the topic and the
   * label, since nothing here checks that the three match.
   */
  editKey: EditContextKey;
  addLabel: string;
}) {
  return (
    <>
      <Button variant="ghost" size="sm" onClick={() => openDocs(topic)}>
        詳しく見る
      </Button>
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
