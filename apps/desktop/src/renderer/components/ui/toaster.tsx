import type { CSSProperties } from 'react';
import { Toaster as Notifier, type ToasterProps } from 'sonner';
import { useTheme } from '@/context/theme.tsx';

const colors: CSSProperties & Record<`--${string}`, string> = {
  '--normal-bg': 'transparent',
  '--normal-text': 'var(--popover-foreground)',
  '--normal-border': 'transparent',
};

/** Shows all toasts of the page. Their style is in styles/toasts.css. */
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
