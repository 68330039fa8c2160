/*
 * Shows a service's logo as a small rounded avatar, with the caller's icon as the fallback; a
 * given `className` replaces the default size, corners and ring instead of adding to them.
 */
import type { ReactNode } from 'react';
import { CrossfadeAvatar } from '@/components/ui/avatar.tsx';

interface ServiceLogoProps {
  logo?: string | null;
  name: string;
  fallbackIcon: ReactNode;
  className?: string;
}

export function ServiceLogo({
  logo,
  name,
  fallbackIcon,
  className = 'size-[24px] rounded-[6px] ring-1 ring-border/30',
}: ServiceLogoProps) {
  return (
    <CrossfadeAvatar src={logo} alt={name} fallback={fallbackIcon} className={className} fallbackClassName="bg-muted" />
  );
}
