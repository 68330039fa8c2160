// Imports the playground dynamically. With a static import, its modules could become part of a file that every window
// loads.
// oxlint-disable-next-line no-restricted-imports
void import('./playground/start.tsx');
