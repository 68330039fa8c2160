import { useRef, useState, type DragEvent } from 'react';

/** Returns handlers for an element that accepts files, and whether files are being dragged over it. */
export function useFileDrop(onDrop: (files: File[]) => void) {
  const [isDraggingOver, setIsDraggingOver] = useState(false);
  // The number of enter events minus the number of leave events. A boolean is not enough, because each child element
  // that the pointer crosses causes such events too.
  const depth = useRef(0);

  const handler = (act?: (data: DataTransfer) => void) => (event: DragEvent) => {
    event.preventDefault();
    event.stopPropagation();
    act?.(event.dataTransfer);
  };

  const dropProps = {
    onDragEnter: handler(({ types }) => {
      depth.current++;
      if (types.includes('Files')) setIsDraggingOver(true);
    }),
    onDragLeave: handler(() => {
      if (--depth.current <= 0) setIsDraggingOver(false);
    }),
    onDragOver: handler(),
    onDrop: handler(({ files }) => {
      depth.current = 0;
      setIsDraggingOver(false);
      onDrop([...files]);
    }),
  };
  return { isDraggingOver, dropProps };
}
