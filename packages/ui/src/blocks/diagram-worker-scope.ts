// Without a `document`, the layout engine takes over the worker's messages and exports nothing.
Object.assign(globalThis, { document: {} });
