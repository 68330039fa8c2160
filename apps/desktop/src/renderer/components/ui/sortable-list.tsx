import {
  closestCenter,
  DndContext,
  type DragEndEvent,
  DragOverlay,
  type DropAnimation,
  KeyboardSensor,
  type KeyboardSensorProps,
  MeasuringStrategy,
  type Over,
  PointerSensor,
  useSensor,
  useSensors,
} from '@dnd-kit/core';
import {
  arrayMove,
  SortableContext,
  sortableKeyboardCoordinates,
  useSortable,
  verticalListSortingStrategy,
} from '@dnd-kit/sortable';
import { CSS } from '@dnd-kit/utilities';
import { type PointerEvent, type ReactNode, useState } from 'react';
import { createPortal } from 'react-dom';

export { arrayMove };

export interface SortableItemData {
  id: string;
}

interface SortableListProps<Item> {
  items: Item[];
  /** Receives the new order. The list only shows it after the caller has changed `items`. */
  onReorder: (items: Item[]) => void;
  /** Must draw a control that can get the focus. Space picks its item up, and the arrow keys move it. */
  renderItem: (item: Item, isDragging: boolean) => ReactNode;
  renderOverlay?: (item: Item) => ReactNode;
  className?: string;
}

const DROP_DURATION = 250;

const crossfade: DropAnimation = {
  duration: DROP_DURATION,
  easing: 'ease',
  keyframes: ({ transform }) => [
    { opacity: 1, transform: CSS.Transform.toString(transform.initial) },
    { opacity: 0, transform: CSS.Transform.toString(transform.final) },
  ],
  sideEffects: ({ active }) =>
    void active.node.animate({ opacity: [0, 1] }, { duration: DROP_DURATION, easing: 'ease' }),
};

/** Does not start a drag inside an element with `data-no-dnd="true"`. */
class SmartPointerSensor extends PointerSensor {
  static override activators = [
    {
      eventName: 'onPointerDown' as const,
      handler: ({ button, target, currentTarget }: PointerEvent) =>
        // React also passes on events from an item's menu, which is elsewhere in the page. These are ignored.
        button === 0 &&
        target instanceof Element &&
        currentTarget.contains(target) &&
        !target.closest('[data-no-dnd="true"]'),
    },
  ];
}

/**
 * During a drag, the library's sensor handles all keys of the document. This class ends the drag when the item loses
 * the focus or the user presses a mouse button, so that the keys work normally again.
 */
class FocusedKeyboardSensor extends KeyboardSensor {
  constructor(props: KeyboardSensorProps) {
    const drag = new AbortController();
    const ending = (end: () => void) => () => {
      drag.abort();
      end();
    };
    super({ ...props, onEnd: ending(props.onEnd), onCancel: ending(props.onCancel) });
    // The library's sensor ends a drag when it receives this event, so the event is sent artificially. It is sent with
    // a delay, because the sensor starts to listen for keys a moment after the drag begins. An earlier event would not
    // stop this listening.
    const cancel = () => setTimeout(() => window.dispatchEvent(new Event('visibilitychange')));
    const options = { capture: true, signal: drag.signal };
    props.event.target?.addEventListener('focusout', cancel, options);
    document.addEventListener('pointerdown', cancel, options);
  }
}

const pointerOptions = { activationConstraint: { distance: 5 } };
const keyboardOptions = {
  coordinateGetter: sortableKeyboardCoordinates,
  // Only Space starts a drag, because Enter presses the item, for example to open it.
  keyboardCodes: { start: ['Space'], cancel: ['Escape', 'Tab'], end: ['Space', 'Enter'] },
};

export function SortableList<Item extends SortableItemData>({
  items,
  onReorder,
  renderItem,
  renderOverlay,
  className,
}: SortableListProps<Item>) {
  const [activeId, setActiveId] = useState<string | null>(null);
  const sensors = useSensors(
    useSensor(SmartPointerSensor, pointerOptions),
    useSensor(FocusedKeyboardSensor, keyboardOptions),
  );
  const activeItem = items.find(({ id }) => id === activeId);

  const placeOf = (over: Over | null) =>
    over ? `${items.length}件中${items.findIndex(({ id }) => id === over.id) + 1}番目です。` : '';

  function drop({ active, over }: DragEndEvent) {
    setActiveId(null);
    const from = items.findIndex(({ id }) => id === active.id);
    const to = items.findIndex(({ id }) => id === over?.id);
    if (from !== -1 && to !== -1 && from !== to) onReorder(arrayMove(items, from, to));
  }

  return (
    <DndContext
      sensors={sensors}
      collisionDetection={closestCenter}
      measuring={{ droppable: { strategy: MeasuringStrategy.Always } }}
      accessibility={{
        container: document.body,
        restoreFocus: false, // a drag also ends when the user moves the focus away, and the focus must stay there
        screenReaderInstructions: {
          draggable:
            'スペースキーで項目を持ち上げ、矢印キーで動かし、もう一度スペースキーで置きます。Escキーで取り消します。',
        },
        announcements: {
          onDragStart: () => '項目を持ち上げました。',
          onDragOver: ({ over }) => placeOf(over),
          onDragEnd: ({ over }) => `項目を置きました。${placeOf(over)}`,
          onDragCancel: () => '並べ替えを取り消しました。',
        },
      }}
      onDragStart={({ active }) => setActiveId(String(active.id))}
      onDragEnd={drop}
      onDragCancel={() => setActiveId(null)}
    >
      <SortableContext items={items} strategy={verticalListSortingStrategy}>
        <div data-slot="sortable-list" data-dragging={activeId === null ? undefined : true} className={className}>
          {items.map((item) => (
            <SortableItemWrapper key={item.id} id={item.id}>
              {renderItem(item, item.id === activeId)}
            </SortableItemWrapper>
          ))}
        </div>
      </SortableContext>
      {/* Draws the floating copy in the body. Inside a panel that has a backdrop filter or cuts off its content, the
          copy could not leave the panel. */}
      {createPortal(
        <DragOverlay dropAnimation={crossfade} zIndex={9999}>
          {activeItem && (
            <div inert className="cursor-grabbing rounded-[6px] bg-background shadow-modal-small">
              {renderOverlay ? renderOverlay(activeItem) : renderItem(activeItem, false)}
            </div>
          )}
        </DragOverlay>,
        document.body,
      )}
    </DndContext>
  );
}

function SortableItemWrapper({ id, children }: { id: string; children: ReactNode }) {
  const { setNodeRef, listeners, transform, transition, isDragging } = useSortable({ id });
  return (
    <div
      ref={setNodeRef}
      className={isDragging ? 'cursor-grabbing opacity-0' : 'cursor-grab'}
      style={{ transform: CSS.Translate.toString(transform), transition }}
      {...listeners}
      onKeyDown={(event) => {
        if (event.target instanceof Node && event.currentTarget.contains(event.target)) listeners?.onKeyDown?.(event);
      }}
    >
      {children}
    </div>
  );
}
