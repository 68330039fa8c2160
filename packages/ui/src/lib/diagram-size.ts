export interface Size {
  width: number;
  height: number;
}

export const TARGET_HEIGHT = 280;
/** A picture that is too wide by less than this is made smaller, so that nobody has to scroll for so little. */
const WIDTH_TOLERANCE = 200;

export function parseSvgSize(svg: string): Size | undefined {
  const [width, height] = [/\swidth="([\d.]+)"/, /\sheight="([\d.]+)"/].map((pattern) =>
    Number(pattern.exec(svg)?.[1]),
  );
  return width && height ? { width, height } : undefined;
}

/** Calculates the size of a picture in a column. A picture that is still too wide scrolls sideways. */
export function fitDiagram({ width, height }: Size, column: number): Size & { isCentered: boolean } {
  const isTall = (height * column) / width >= TARGET_HEIGHT;
  const wanted = isTall ? 1 : Math.min(TARGET_HEIGHT / height, 1);
  const excess = width * wanted - column;
  const scale = excess > 0 && excess < WIDTH_TOLERANCE ? column / width : wanted;
  return { width: Math.round(width * scale), height: Math.round(height * scale), isCentered: isTall && excess <= 0 };
}
