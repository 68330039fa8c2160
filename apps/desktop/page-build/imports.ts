import type { Plugin } from 'vite';

/**
 * Fails the build if a page imports something that a browser cannot load: a missing package, a module of Node or a web
 * address. Otherwise the broken pages would be written, and their windows would stay blank.
 */
export function loadableImports(): Plugin {
  return {
    name: 'loadable-imports',
    apply: 'build',
    enforce: 'pre',
    resolveId: {
      // Relative imports need no check here, because vite itself fails if their file is missing.
      filter: { id: /^[\w@]/ },
      async handler(id, importer, options) {
        const resolved = await this.resolve(id, importer, { ...options, skipSelf: true });
        // Ignores `require`, because packages use it for optional modules and handle a missing one.
        if (options.kind === 'require-call') return resolved;
        if (!resolved || resolved.external || resolved.id.startsWith('__vite-browser-external'))
          this.error(`A page cannot load "${id}", which is imported by ${importer}`);
        return resolved;
      },
    },
  };
}
