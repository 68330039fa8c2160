// @ts-check
import { basename } from 'node:path';
import { isMember } from './syntax.mjs';

/**
 * Base names of files that work with the flag itself. They are compared as a whole and without
 * their folder.
 */
const exemptFiles = [
  'storage.ts', // Defines `isSourceUsable`.
  'source-credential-manager.ts', // Sets `isAuthenticated`.
];

/** @type {import('./syntax.mjs').Plugin} */
export default {
  meta: { name: 'zorva-sources' },
  rules: {
    'no-inline-source-auth-check': {
      meta: {
        type: 'suggestion',
        docs: {
          description:
            'Disallow inline source.config.isAuthenticated checks. Use isSourceUsable() from storage instead.',
          category: 'Best Practices',
          recommended: true,
        },
        messages: {
          useIsSourceUsable:
            'Do not check source.config.isAuthenticated directly. Use isSourceUsable() from sources/storage instead. ' +
            'Direct checks often miss sources with authType: "none" which should be considered authenticated.',
        },
        schema: [],
      },
      create(context) {
        if (exemptFiles.includes(basename(context.filename))) return {};
        return {
          MemberExpression(node) {
            // Looks for `….config.isAuthenticated`, whether it is read or assigned, and also with
            // `config?.`. The object before it must itself be a member expression, so
            // `config.isAuthenticated` on a local variable passes.
            if (isMember(node, 'isAuthenticated') && isMember(node.object, 'config')) {
              context.report({ node, messageId: 'useIsSourceUsable' });
            }
          },
        };
      },
    },
  },
};
