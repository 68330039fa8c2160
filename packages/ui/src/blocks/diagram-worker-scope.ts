// Without a `document`, the layout engine takes over the worker's messages and exports nothing. So it gets an empty
// one.
Object.assign(globalThis, { document: {} });
