export interface Column {
  width: number;
  min: number;
  isShown: boolean;
}

/**
 * Returns the widths with which the columns fit into the room. The first columns shrink first, down to their minimum.
 */
export function fitWidths(columns: Column[], room: number): number[] {
  let excess = columns.reduce((sum, { width, isShown }) => sum + (isShown ? width : 0), -room);
  return columns.map(({ width, min, isShown }) => {
    const given = isShown ? Math.max(0, Math.min(excess, width - min)) : 0;
    excess -= given;
    return width - given;
  });
}
