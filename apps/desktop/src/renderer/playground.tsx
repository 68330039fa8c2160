import { mount } from './mount.tsx';

mount(
  <main className="p-12">
    <h1 className="text-2xl font-semibold tracking-tight">Design System Playground</h1>
    <p className="mt-3 text-sm text-foreground/60">No component is registered yet.</p>
  </main>,
);
