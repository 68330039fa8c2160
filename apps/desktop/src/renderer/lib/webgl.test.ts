/*
 * Replaces the canvas context and the motion query, so that each row decides the renderer name and
 * the user's preference without real graphics.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { inspectWebGl } from './webgl.ts';

afterEach(() => void vi.restoreAllMocks());

test.each([
  ['a graphics card', 'ANGLE (NVIDIA, GeForce RTX 3060)', false, { isStill: false }],
  ['a user who wants less motion', 'ANGLE (NVIDIA, GeForce RTX 3060)', true, { isStill: true }],
  ['no graphics card', 'ANGLE (Google, SwiftShader Device (Subzero))', false, { isStill: true }],
  ['no WebGL', null, false, null],
])('%s', (_, renderer, wantsLessMotion, expected) => {
  // With no extensions available, `inspectWebGl` reads the name through `RENDERER` and skips
  // releasing the context. A null renderer makes `getContext` itself return null.
  const context = { RENDERER: 1, getExtension: () => null, getParameter: () => renderer };
  vi.spyOn(HTMLCanvasElement.prototype, 'getContext').mockReturnValue(renderer === null ? null : (context as never));
  vi.spyOn(window, 'matchMedia').mockReturnValue({ matches: wantsLessMotion } as MediaQueryList);
  expect(inspectWebGl()).toEqual(expected);
});
