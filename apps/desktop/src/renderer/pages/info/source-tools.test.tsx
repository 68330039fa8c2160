import { cleanup, render, screen } from '@testing-library/react';
import { TooltipProvider } from '@zorva-agent/ui/ui/tooltip.tsx';
import { afterEach, expect, test, vi } from 'vitest';
import { windowWorkspaceIdAtom } from '@/atoms/sessions.ts';
import { store } from '@/atoms/store.ts';
import { SourceTools } from './source-tools.tsx';

afterEach(cleanup);

test.each([
  [{ code: 'needs_auth', error: 'In any words' }, /^Authenticate/],
  [{ error: 'Not tested yet' }, /^Not tested yet$/],
])('a list that fails with %o reads %s', async (failure, text) => {
  store.set(windowWorkspaceIdAtom, 'w');
  vi.stubGlobal('appBridge', {
    getMcpTools: async () => ({ success: false, ...failure }),
    onDefaultPermissionsChanged: () => () => {},
  });
  render(<SourceTools slug="notes" />, { wrapper: TooltipProvider });
  expect(await screen.findByText(text)).toBeDefined();
});
