/*
 * Renders two playground previews of chat surfaces: an edit popover opened by a button, and a
 * small chat window that the user can move and resize. The window's messages travel through the
 * sample session stored under SESSION_ID, because ChatDisplay is given just the id. Position and
 * size are local state, kept apart from that session.
 */
import type { Message } from '@zorva-agent/core';
import { GripHorizontal, Pencil } from 'lucide-react';
import { useMemo, useState } from 'react';
import { ChatDisplay } from '@/components/chat/chat-display.tsx';
import { EditPopover } from '@/components/chat/edit-popover/edit-popover.tsx';
import { InputContainer } from '@/components/input/input-container.tsx';
import { Button } from '@/components/ui/button.tsx';
import { followPointer } from '@/lib/follow-pointer.ts';
import { log, logs } from '../log.ts';
import { resizeOnPress } from '../resize.ts';
import { SESSION_ID } from '../samples/workspace.ts';
import { useSampleSession } from './use-sample-session.ts';

const sampleEditContext = {
  label: 'Label Configuration',
  filePath: '/playground/labels/config.json',
  context: 'Playground demo of EditPopover component.',
};

/**
 * Takes triggerLabel out for the button; the other properties go on to EditPopover unchanged.
 */
export function EditPopoverPreview({
  triggerLabel,
  ...props
}: {
  inlineExecution: boolean;
  example: string;
  triggerLabel: string;
}) {
  const trigger = (
    <Button variant="outline" size="sm">
      <Pencil className="size-3.5" />
      {triggerLabel}
    </Button>
  );
  return (
    <div className="flex flex-col items-center gap-3">
      <EditPopover {...props} trigger={trigger} context={sampleEditContext} />
      <p className="text-xs text-muted-foreground">Click the button to open the popover</p>
    </div>
  );
}

interface CompactChatPreviewProps {
  messages: Message[];
  isProcessing: boolean;
  placeholder: string;
}

export function CompactChatPreview({ messages, isProcessing, placeholder }: CompactChatPreviewProps) {
  // Pixels added to the window's place in the layout. With relative positioning, left and top move
  // the box while its neighbours stay put.
  const [offset, setOffset] = useState({ left: 0, top: 0 });
  const [size, setSize] = useState({ width: 400, height: 400 });
  // The memo keeps one object until messages or isProcessing changes, so renders caused by
  // dragging or resizing pass the same object again.
  useSampleSession(
    SESSION_ID,
    useMemo(() => ({ messages, isProcessing }), [messages, isProcessing]),
  );
  // The move callback of the drag bar keeps the offset from the render in which the press
  // happened, so dx and dy must count from the press. Starting at left 20, a dx of 15 gives 35 and
  // a later dx of 18 gives 38, not 53.
  return (
    <div className="relative shrink-0" style={{ ...size, ...offset }}>
      <div className="popover-styled flex size-full flex-col overflow-hidden rounded-[16px]">
        <div
          className="flex h-[34px] shrink-0 cursor-grab touch-none items-center justify-center text-muted-foreground/60 active:cursor-grabbing"
          onPointerDown={(press) =>
            followPointer(press, (dx, dy) => setOffset({ left: offset.left + dx, top: offset.top + dy }))
          }
        >
          <GripHorizontal className="size-4" />
        </div>
        <ChatDisplay sessionId={SESSION_ID} compactMode>
          <InputContainer
            compactMode
            draftId={SESSION_ID}
            placeholder={placeholder}
            isProcessing={isProcessing}
            onSubmit={(text) => log('Send message:', text)}
            onStop={logs('Stop requested')}
          />
        </ChatDisplay>
      </div>
      <div
        className="absolute -right-[8px] -bottom-[8px] size-[24px] cursor-nwse-resize touch-none"
        onPointerDown={resizeOnPress(size, { width: 300, height: 250 }, setSize)}
      />
    </div>
  );
}
