export interface Column {
  width: number;
  min: number;
  isShown: boolean;
}

/** The widths at which columns share the room. Those that come first give way first, none below its minimum. */
export function fitWidths(columns: Column[], room: number): number[] {
  let excess = columns.reduce((sum, { width, isShown }) => sum + (isShown ? width : 0), -room);
  return columns.map(({ width, min, isShown }) => {
    const given = isShown ? Math.max(0, Math.min(excess, width - min)) : 0;
    excess -= given;
    return width - given;
  });
}
