// What this page imports at its start may join the chunk that every window loads. So it imports nothing there.
// oxlint-disable-next-line no-restricted-imports
void import('./playground/start.tsx');
