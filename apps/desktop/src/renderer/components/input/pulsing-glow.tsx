/*
 * Draws an animated glowing border that fills its parent. An observer measures the frame, because
 * the shader's roundness depends on the size of the element.
 */
import { PulsingBorder } from '@paper-design/shaders-react';
import { useLayoutEffect, useRef, useState } from 'react';

/**
 * In pixels. The shader gets it as a share of half the shorter side: with a side of 120, that is
 * 12 / 60 = 0.2.
 */
const CORNER_RADIUS = 12;
const SPOT_COLORS = ['#0dc1fd', '#d915ef', '#ff3f2ecc'];

export function PulsingGlow() {
  const frame = useRef<HTMLDivElement>(null);
  const [shorterSide, setShorterSide] = useState(120);

  useLayoutEffect(() => {
    const element = frame.current;
    if (!element) return;
    // An element without layout measures 0. The 1 then keeps the roundness from becoming infinite.
    const observer = new ResizeObserver(() => setShorterSide(Math.min(element.offsetWidth, element.offsetHeight) || 1));
    observer.observe(element);
    return () => observer.disconnect();
  }, []);

  return (
    <div ref={frame} className="size-full">
      <PulsingBorder
        className="size-full"
        colors={SPOT_COLORS}
        colorBack="#00000000"
        roundness={CORNER_RADIUS / (shorterSide / 2)}
        thickness={0.015}
        softness={0.5}
        intensity={0.15}
        bloom={0.15}
        spotSize={0.5}
        spots={4}
        pulse={0.2}
        smoke={0.2}
        smokeSize={0}
        speed={0.96}
        scale={1}
      />
    </div>
  );
}
