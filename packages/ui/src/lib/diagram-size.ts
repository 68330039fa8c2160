export interface Size {
  width: number;
  height: number;
}

export const TARGET_HEIGHT = 280;
/**
 * A diagram that is up to this many pixels too wide is shrunk to the width of the column, so that the reader does not
 * have to scroll.
 */
const WIDTH_TOLERANCE = 200;

export function parseSvgSize(svg: string): Size | undefined {
  const [width, height] = [/\swidth="([\d.]+)"/, /\sheight="([\d.]+)"/].map((pattern) =>
    Number(pattern.exec(svg)?.[1]),
  );
  return width && height ? { width, height } : undefined;
}

/**
 * Calculates the size at which a diagram is shown in a column. If the diagram is much wider than the column, the result
 * is also wider, and the reader scrolls it sideways.
 */
export function fitDiagram({ width, height }: Size, column: number): Size & { isCentered: boolean } {
  const isTall = (height * column) / width >= TARGET_HEIGHT;
  const wanted = isTall ? 1 : Math.min(TARGET_HEIGHT / height, 1);
  const excess = width * wanted - column;
  const scale = excess > 0 && excess < WIDTH_TOLERANCE ? column / width : wanted;
  return { width: Math.round(width * scale), height: Math.round(height * scale), isCentered: isTall && excess <= 0 };
}
