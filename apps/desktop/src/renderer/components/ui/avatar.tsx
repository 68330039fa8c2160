/*
 * Draws round avatars in three ways: styled Radix parts to combine freely, an avatar that fades
 * from a fallback to its image, and an overlapping row that ends in a count of the avatars left
 * out. The fading avatar tracks loading itself and does not use the Radix parts.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { Avatar as Primitive } from 'radix-ui';
import { Children, type ReactNode, useState } from 'react';
import { styled } from './styled.tsx';

export const Avatar = styled(Primitive.Root, 'avatar', 'relative flex size-10 shrink-0 overflow-hidden rounded-full');
export const AvatarImage = styled(Primitive.Image, 'avatar-image', 'aspect-square size-full');
export const AvatarFallback = styled(
  Primitive.Fallback,
  'avatar-fallback',
  'flex size-full items-center justify-center rounded-full bg-muted',
);

interface CrossfadeAvatarProps {
  /**
   * Without a source, or with an empty one, no image element is rendered and the fallback stays.
   */
  src?: string | null;
  alt?: string;
  fallback: ReactNode;
  className?: string;
  fallbackClassName?: string;
  imageClassName?: string;
}

/** Shows the fallback until the image is loaded. If the image cannot be loaded, the fallback stays. */
export function CrossfadeAvatar({
  src,
  alt = '',
  fallback,
  className,
  fallbackClassName,
  imageClassName,
}: CrossfadeAvatarProps) {
  // Keeps the address that was loaded and not a plain flag. If src changes from a.png to b.png,
  // the comparison below fails in that same render, so the fallback returns at once without a
  // reset.
  const [loadedSrc, setLoadedSrc] = useState<string>();
  const isLoaded = !!src && loadedSrc === src;
  // Drawings are fitted in whole, other images are cropped to fill the box. The test reads just
  // the text of the address: logo.svg counts as a drawing, logo.svg?v=2 does not.
  const isDrawing = src?.endsWith('.svg') || src?.startsWith('data:image/svg');
  return (
    <span data-slot="crossfade-avatar" className={cn('relative flex shrink-0 overflow-hidden', className)}>
      <span
        aria-hidden
        className={cn(
          'flex size-full items-center justify-center transition-opacity duration-200',
          isLoaded && 'opacity-0',
          fallbackClassName,
        )}
      >
        {fallback}
      </span>
      {src && (
        <img
          // Also checks at once whether the image is loaded, because an image from the page's cache should appear in
          // the first frame.
          ref={(image) => {
            // A broken image is complete too, but has a width of 0. This callback is new on each
            // render and so runs each time; setting the same address again changes nothing, which
            // prevents a loop.
            if (image?.complete && image.naturalWidth > 0) setLoadedSrc(src);
          }}
          src={src}
          alt={alt}
          draggable={false}
          referrerPolicy="no-referrer"
          onLoad={() => setLoadedSrc(src)}
          className={cn(
            'absolute inset-0 size-full transition-opacity duration-200',
            isDrawing ? 'object-contain' : 'object-cover',
            !isLoaded && 'opacity-0',
            imageClassName,
          )}
        />
      )}
    </span>
  );
}

export function AvatarGroup({
  children,
  max = 3,
  className,
}: {
  children: ReactNode;
  /**
   * The number of avatars shown, not counting the "+" circle.
   */
  max?: number;
  className?: string;
}) {
  // Drops null, undefined and booleans, so conditional children do not count. With 5 avatars and a
  // max of 3, the row shows 3 and "+2"; with exactly 3 there is no count. A fragment counts as one
  // avatar.
  const avatars = Children.toArray(children);
  return (
    <div data-slot="avatar-group" className={cn('flex items-center -space-x-1.5', className)}>
      {avatars.slice(0, max).map((avatar, index) => (
        <div key={index} className="rounded-full ring-1 ring-background">
          {avatar}
        </div>
      ))}
      {avatars.length > max && (
        <div className="flex size-4 items-center justify-center rounded-full bg-foreground-5 text-[9px] font-medium text-muted-foreground ring-1 ring-background">
          +{avatars.length - max}
        </div>
      )}
    </div>
  );
}
