import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { type ComponentProps, useLayoutEffect, useRef } from 'react';

/** One line of text that fades out at its end if it does not fit. */
export function FadingText({
  fadeWidth = 24,
  className,
  children,
  ...props
}: Omit<ComponentProps<'span'>, 'ref'> & { fadeWidth?: number }) {
  const ref = useRef<HTMLSpanElement>(null);

  useLayoutEffect(() => {
    const element = ref.current;
    if (!element) return undefined;
    // The observer reports once at the beginning, after the browser has laid out all texts. Measuring each text here
    // would cause a new layout every time.
    const observer = new ResizeObserver(() => {
      const isOverflowing = element.scrollWidth > element.clientWidth;
      element.style.maskImage = isOverflowing
        ? `linear-gradient(to right, black calc(100% - ${fadeWidth}px), transparent)`
        : '';
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, [children, fadeWidth]);

  return (
    <span
      ref={ref}
      data-slot="fading-text"
      className={cn('min-w-0 overflow-hidden whitespace-nowrap', className)}
      {...props}
    >
      {children}
    </span>
  );
}
