import { cn } from '@zorva-agent/ui/lib/cn.ts';
import type { ComponentType, ReactNode } from 'react';
import { CrossfadeAvatar } from '@/components/ui/avatar.tsx';
import type { ResolvedEntityIcon } from '@/lib/icon-requests.ts';

const SIZES = {
  xs: { box: 'size-[14px]', emoji: 'text-[10px]' },
  sm: { box: 'size-[16px]', emoji: 'text-[11px]' },
  md: { box: 'size-[20px]', emoji: 'text-[13px]' },
  lg: { box: 'size-[24px]', emoji: 'text-[16px]' },
  xl: { box: 'size-[28px]', emoji: 'text-[18px]' },
};

export type IconSize = keyof typeof SIZES;
export type IconComponent = ComponentType<{ className?: string }>;

export interface EntityIconLook {
  size?: IconSize;
  className?: string;
  /** Hides the border and the background of the box around the icon. The size of the box stays the same. */
  chromeless?: boolean;
  /** Shows the icon at 14 px, without a box around it. For rows that contain different kinds of icons. */
  bare?: boolean;
}

export interface EntityIconProps extends EntityIconLook {
  icon: ResolvedEntityIcon;
  fallbackIcon: IconComponent;
  /** Shown instead of `fallbackIcon`. */
  fallback?: ReactNode;
  alt?: string;
  /** Replaces the classes for the size of the box. */
  containerClassName?: string;
}

export function EntityIcon({
  icon,
  size = 'md',
  fallbackIcon: FallbackIcon,
  fallback,
  alt,
  className,
  containerClassName,
  chromeless,
  bare,
}: EntityIconProps) {
  const hasChrome = !chromeless && !bare;
  const fill = hasChrome && 'bg-muted';
  const box = cn(
    'inline-flex shrink-0 items-center justify-center',
    containerClassName ?? SIZES[size].box,
    hasChrome && 'rounded-[4px] ring-1 ring-border/30',
  );
  const glyph = bare ? 'inline-flex size-[14px] shrink-0 items-center justify-center' : box;

  if (icon.kind === 'emoji') {
    return (
      <span
        data-slot="entity-icon"
        title={alt}
        className={cn(glyph, fill, SIZES[size].emoji, 'leading-none', className)}
      >
        {icon.value}
      </span>
    );
  }
  if (icon.colorable && icon.rawSvg) {
    // Limits the drawing to this box, because its own styles could place it anywhere in the window.
    return (
      <span
        data-slot="entity-icon"
        title={alt}
        className={cn(glyph, 'contain-paint *:size-full', className)}
        dangerouslySetInnerHTML={{ __html: icon.rawSvg }}
      />
    );
  }
  if (icon.kind === 'fallback' && bare) return fallback ?? <FallbackIcon className={cn(glyph, className)} />;
  return (
    <CrossfadeAvatar
      src={icon.value}
      alt={alt}
      className={cn(box, className)}
      fallbackClassName={cn(fill)}
      fallback={fallback ?? <FallbackIcon className="size-full p-[2px] text-muted-foreground" />}
    />
  );
}
