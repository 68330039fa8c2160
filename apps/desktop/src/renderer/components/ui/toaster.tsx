import type { CSSProperties } from 'react';
import { Toaster as Notifier, type ToasterProps } from 'sonner';
import { useTheme } from '@/context/theme.tsx';

const colors: CSSProperties & Record<`--${string}`, string> = {
  '--normal-bg': 'transparent',
  '--normal-text': 'var(--popover-foreground)',
  '--normal-border': 'transparent',
};

/** In pixels. Toasts appear below the headers of the panels, so that they never cover the buttons there. */
const BELOW_HEADERS = { top: 60 };

/** Shows all toasts of the page. Their style is in styles/toasts.css. */
export function Toaster(props: ToasterProps) {
  const { isDark } = useTheme();
  return (
    <Notifier
      theme={isDark ? 'dark' : 'light'}
      position="top-right"
      offset={BELOW_HEADERS}
      mobileOffset={BELOW_HEADERS}
      closeButton
      swipeDirections={['right']}
      className="toaster group"
      style={colors}
      {...props}
    />
  );
}
