import type { CSSProperties } from 'react';
import { Toaster as Notifier, type ToasterProps } from 'sonner';
import { useTheme } from '@/context/theme.tsx';

const colors: CSSProperties & Record<`--${string}`, string> = {
  '--normal-bg': 'transparent',
  '--normal-text': 'var(--popover-foreground)',
  '--normal-border': 'transparent',
};

/** Where every notice of the page appears. Its look is in styles/toasts.css. */
export function Toaster(props: ToasterProps) {
  const { isDark } = useTheme();
  return (
    <Notifier
      theme={isDark ? 'dark' : 'light'}
      position="top-right"
      closeButton
      swipeDirections={['right']}
      className="toaster group"
      style={colors}
      {...props}
    />
  );
}
