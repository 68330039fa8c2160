// Where the layout engine finds no document, it takes the worker's messages for itself and exports nothing.
Object.assign(globalThis, { document: {} });
