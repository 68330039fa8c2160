import { Dithering } from '@paper-design/shaders-react';
import { useState } from 'react';
import { overlayFadeIn } from '@/lib/animations.ts';
import { inspectWebGl } from '@/lib/webgl.ts';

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
  const webGl = inspectWebGl();
  const color = accentColor();
  return webGl && color ? { color, ...webGl } : null;
}

/** Converts the accent colour, because a theme can use any CSS notation, but the shader only reads simple ones. */
function accentColor(): string | null {
  const canvas = new OffscreenCanvas(1, 1).getContext('2d');
  if (!canvas) return null;
  canvas.fillStyle = getComputedStyle(document.documentElement).getPropertyValue('--accent');
  canvas.fillRect(0, 0, 1, 1);
  return `rgb(${canvas.getImageData(0, 0, 1, 1).data.slice(0, 3).join(', ')})`;
}
