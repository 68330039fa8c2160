import { useRef, useState, type DragEvent } from 'react';

/** The handlers of an element that takes files, and whether some are being held over it. */
export function useFileDrop(onDrop: (files: File[]) => void) {
  const [isDraggingOver, setIsDraggingOver] = useState(false);
  // Each child that the pointer crosses has an enter and a leave of its own.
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
