/*
 * Surrounds a component's preview with the contexts that the component reads, and offers a frame
 * of limited width. PreviewProviders reads the current theme from a provider above it, so it must
 * be rendered inside ThemeProvider. It passes the theme's Shiki part down to code highlighting,
 * and hands the platform actions below to the components that open files or URLs.
 */
import { type PlatformActions, PlatformProvider } from '@zorva-agent/ui/context/platform.tsx';
import { ShikiThemeProvider } from '@zorva-agent/ui/context/shiki-theme.tsx';
import { TooltipProvider } from '@zorva-agent/ui/ui/tooltip.tsx';
import type { ReactNode } from 'react';
import { ActionRegistryProvider } from '@/actions/index.ts';
import { ConfirmHost } from '@/components/ui/confirm.tsx';
import { EscapeInterruptProvider } from '@/context/escape-interrupt.tsx';
import { FocusProvider } from '@/context/focus.tsx';
import { ModalProvider } from '@/context/modal.tsx';
import { useTheme } from '@/context/theme.tsx';
import { logs } from './log.ts';

/**
 * The object is created once at module level, so each render passes the same reference to
 * PlatformProvider. With satisfies it is checked against PlatformActions but keeps its own
 * narrower type, in which both members are known to be present.
 */
export const mockPlatformActions = {
  onOpenFile: logs('Open file:'),
  onOpenUrl: logs('Open URL:'),
} satisfies PlatformActions;

/** Gives a preview the same contexts that its component has in a window. */
export function PreviewProviders({ children }: { children: ReactNode }) {
  // This hook runs outside the providers returned below, so none of them can supply the theme.
  // ConfirmHost sits beside PlatformProvider, so it can use the modal and tooltip contexts but not
  // the platform, action or focus contexts.
  const { shikiTheme } = useTheme();
  return (
    <ModalProvider>
      <TooltipProvider delayDuration={0}>
        <PlatformProvider actions={mockPlatformActions}>
          <ShikiThemeProvider shikiTheme={shikiTheme}>
            <ActionRegistryProvider>
              <FocusProvider>
                <EscapeInterruptProvider>{children}</EscapeInterruptProvider>
              </FocusProvider>
            </ActionRegistryProvider>
          </ShikiThemeProvider>
        </PlatformProvider>
        <ConfirmHost />
      </TooltipProvider>
    </ModalProvider>
  );
}

/** Limits the width of a preview to that of a chat. */
export function PaddedWrapper({ children }: { children: ReactNode }) {
  return <div className="mx-auto w-full max-w-[840px] p-8">{children}</div>;
}
