// @ts-check
import { isIdentifier, isMember } from './syntax.mjs';

/** @type {import('./syntax.mjs').Plugin} */
export default {
  meta: { name: 'zorva-platform' },
  rules: {
    'no-direct-platform-check': {
      meta: {
        type: 'problem',
        docs: {
          description: 'Disallow direct access to navigator.platform',
          category: 'Best Practices',
          recommended: true,
        },
        messages: {
          noDirectAccess:
            "Don't access 'navigator.platform' directly. " +
            "Import from '@/lib/platform' instead: { isMac, isWindows, isLinux, PATH_SEP }",
        },
        schema: [],
      },
      create(context) {
        // Exempts the module that wraps the check, `lib/platform.ts`, which has to read the value
        // itself.
        if (context.filename.includes('platform.ts')) return {};
        return {
          MemberExpression(node) {
            // The object must be the bare name `navigator`. In `window.navigator.platform` it is a
            // member expression, and in `navigator["platform"]` the property is a literal, so
            // neither is reported.
            if (isMember(node, 'platform') && isIdentifier(node.object, 'navigator')) {
              context.report({ node, messageId: 'noDirectAccess' });
            }
          },
        };
      },
    },
  },
};
