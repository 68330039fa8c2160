import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { type ComponentProps, useLayoutEffect, useRef, useState } from 'react';

/** One line that fades out at its end, when it does not fit. */
export function FadingText({
  fadeWidth = 24,
  className,
  style,
  children,
  ...props
}: Omit<ComponentProps<'span'>, 'ref'> & { fadeWidth?: number }) {
  const ref = useRef<HTMLSpanElement>(null);
  const [isOverflowing, setIsOverflowing] = useState(false);

  useLayoutEffect(() => {
    const element = ref.current;
    if (!element) return undefined;
    const check = () => setIsOverflowing(element.scrollWidth > element.clientWidth);
    const observer = new ResizeObserver(check);
    check();
    observer.observe(element);
    return () => observer.disconnect();
  }, [children]);

  const maskImage = isOverflowing
    ? `linear-gradient(to right, black calc(100% - ${fadeWidth}px), transparent)`
    : undefined;
  return (
    <span
      ref={ref}
      data-slot="fading-text"
      className={cn('min-w-0 overflow-hidden whitespace-nowrap', className)}
      style={{ maskImage, ...style }}
      {...props}
    >
      {children}
    </span>
  );
}
