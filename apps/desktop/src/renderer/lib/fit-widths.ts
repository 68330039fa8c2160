export interface Column {
  width: number;
  min: number;
  isShown: boolean;
}

/**
 * Returns widths with which all columns fit into `room`. The first column shrinks to its minimum before the second one
 * shrinks, and so on.
 */
export function fitWidths(columns: Column[], room: number): number[] {
  let excess = columns.reduce((sum, { width, isShown }) => sum + (isShown ? width : 0), -room);
  return columns.map(({ width, min, isShown }) => {
    const given = isShown ? Math.max(0, Math.min(excess, width - min)) : 0;
    excess -= given;
    return width - given;
  });
}
