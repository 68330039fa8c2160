// The layout engine looks for a `document`. Without one, it installs its own message handler and exports nothing. So
// this module creates an empty `document` in the worker.
Object.assign(globalThis, { document: {} });
