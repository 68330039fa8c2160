import { Dithering } from '@paper-design/shaders-react';
import { useState } from 'react';
import { overlayFadeIn } from '@/lib/animations.ts';

/** A pattern that covers the window. Without WebGL, it is not shown. */
export function Swirl() {
  const [look] = useState(chooseLook);
  if (!look) return null;
  return (
    <div aria-hidden className="pointer-events-none fixed inset-0 opacity-30 starting:opacity-0" style={overlayFadeIn}>
      <Dithering
        className="size-full"
        shape="swirl"
        type="8x8"
        size={2}
        speed={look.isStill ? 0 : 0.3}
        minPixelRatio={1}
        colorBack="#00000000"
        colorFront={look.color}
      />
    </div>
  );
}

function chooseLook(): { color: string; isStill: boolean } | null {
  const renderer = webGlRenderer();
  const color = accentColor();
  if (renderer === null || !color) return null;
  // Without a graphics card, a moving pattern would use whole processor cores and slow down typing.
  const isSoftware = /swiftshader|llvmpipe|software|basic render/i.test(renderer);
  return { color, isStill: isSoftware || matchMedia('(prefers-reduced-motion: reduce)').matches };
}

function webGlRenderer(): string | null {
  const context = document.createElement('canvas').getContext('webgl2');
  if (!context) return null;
  const names = context.getExtension('WEBGL_debug_renderer_info');
  const renderer = String(context.getParameter(names?.UNMASKED_RENDERER_WEBGL ?? context.RENDERER));
  context.getExtension('WEBGL_lose_context')?.loseContext();
  return renderer;
}

/** Converts the accent colour, because a theme can use any CSS notation, but the shader only reads simple ones. */
function accentColor(): string | null {
  const canvas = new OffscreenCanvas(1, 1).getContext('2d');
  if (!canvas) return null;
  canvas.fillStyle = getComputedStyle(document.documentElement).getPropertyValue('--accent');
  canvas.fillRect(0, 0, 1, 1);
  return `rgb(${canvas.getImageData(0, 0, 1, 1).data.slice(0, 3).join(', ')})`;
}
