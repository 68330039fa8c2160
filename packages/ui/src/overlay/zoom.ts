import type { Size } from '../lib/diagram-size.ts';

/**
 * The size and position of a picture on its canvas. `x` and `y` are the distance from the centre of the canvas to the
 * centre of the picture.
 */
export interface View {
  scale: number;
  x: number;
  y: number;
}

export const MIN_ZOOM = 0.25;
export const MAX_ZOOM = 4;
export const ZOOM_STEP = 1.25;
export const ZOOM_PRESETS = [25, 50, 75, 100, 150, 200, 400];
export const INITIAL_VIEW: View = { scale: 1, x: 0, y: 0 };
const FIT_SHARE = 0.9;

/** Zooms so that `point` stays in place. Its coordinates start at the centre of the canvas. */
export function zoomBy(view: View, factor: number, point = { x: 0, y: 0 }): View {
  const { scale } = centeredAt(view.scale * factor);
  const ratio = scale / view.scale;
  return { scale, x: point.x - ratio * (point.x - view.x), y: point.y - ratio * (point.y - view.y) };
}

export function panBy(view: View, x: number, y: number): View {
  return { ...view, x: view.x + x, y: view.y + y };
}

export function centeredAt(scale: number): View {
  return { ...INITIAL_VIEW, scale: Math.min(MAX_ZOOM, Math.max(MIN_ZOOM, scale)) };
}

export function fitInto(canvas: Size, picture: Size): View {
  return centeredAt(FIT_SHARE * Math.min(canvas.width / picture.width, canvas.height / picture.height));
}

/**
 * Returns the zoom factor for a wheel event. A pinch on a trackpad arrives as a wheel event with Control and a small
 * `deltaY`, so it needs a larger factor.
 */
export function wheelFactor({ deltaY, ctrlKey }: { deltaY: number; ctrlKey: boolean }): number {
  return 2 ** (-deltaY * (ctrlKey ? 0.01 : 0.003));
}
