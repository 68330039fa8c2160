/*
 * Checks how a preview reacts to the width of the window, to Escape and to `isOpen`.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { PlatformProvider } from '../context/platform.tsx';
import { OVERLAY_LAYOUT } from './modal-overlay.tsx';
import { PreviewOverlay } from './preview-overlay.tsx';

// Restores the real `innerWidth`, which would otherwise leak into later tests.
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

/**
 * The event is needed because a changed `innerWidth` alone notifies nobody.
 */
function resizeTo(width: number) {
  vi.stubGlobal('innerWidth', width);
  fireEvent(window, new Event('resize'));
}

test('from the breakpoint on, a preview is a box that keeps the buttons of the window visible and closes by Escape', () => {
  const actions = { onSetTrafficLightsVisible: vi.fn<(isVisible: boolean) => void>() };
  const onClose = vi.fn<() => void>();
  const preview = (isOpen: boolean) => (
    <PlatformProvider actions={actions}>
      <PreviewOverlay isOpen={isOpen} onClose={onClose} title="Notes">
        The text
      </PreviewOverlay>
    </PlatformProvider>
  );
  // One pixel below the breakpoint, the preview still fills the window and hides the buttons.
  resizeTo(OVERLAY_LAYOUT.modalBreakpoint - 1);
  const { rerender } = render(preview(true));
  expect(actions.onSetTrafficLightsVisible).toHaveBeenLastCalledWith(false);

  // Nothing is rendered again by hand here, so the resize event alone must switch the layout.
  resizeTo(OVERLAY_LAYOUT.modalBreakpoint);
  expect(actions.onSetTrafficLightsVisible).toHaveBeenLastCalledWith(true);
  expect(screen.getByRole('dialog').textContent).toMatch(/Notes.*The text/);
  fireEvent.keyDown(screen.getByRole('dialog'), { key: 'Escape' });
  expect(onClose).toHaveBeenCalledOnce();

  // `onClose` is a mock and closes nothing. The dialog goes away only when `isOpen` changes.
  rerender(preview(false));
  expect(screen.queryByRole('dialog')).toBeNull();
});
