/** Returns whether patterns that WebGL draws should stand still. Returns null if there is no WebGL. */
export function inspectWebGl(): { isStill: boolean } | null {
  const context = document.createElement('canvas').getContext('webgl2');
  if (!context) return null;
  const names = context.getExtension('WEBGL_debug_renderer_info');
  const renderer = String(context.getParameter(names?.UNMASKED_RENDERER_WEBGL ?? context.RENDERER));
  context.getExtension('WEBGL_lose_context')?.loseContext();
  // Without a graphics card, a moving pattern would use whole processor cores and slow down typing.
  const isSoftware = /swiftshader|llvmpipe|software|basic render/i.test(renderer);
  return { isStill: isSoftware || matchMedia('(prefers-reduced-motion: reduce)').matches };
}
