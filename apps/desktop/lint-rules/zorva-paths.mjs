// @ts-check
import { isMember } from './syntax.mjs';

/** @type {import('./syntax.mjs').Plugin} */
export default {
  meta: { name: 'zorva-paths' },
  rules: {
    'no-hardcoded-path-separator': {
      meta: {
        type: 'problem',
        docs: {
          description: 'Disallow hardcoded path separators in path operations',
          category: 'Cross-Platform',
          recommended: true,
        },
        messages: {
          hardcodedSeparator:
            "Avoid hardcoded '/' or '\\\\' in path operations - this breaks on Windows/Unix. " +
            'Use pathStartsWith() from @zorva-agent/core/utils, or path.sep in main-process code.',
        },
        schema: [],
      },
      create(context) {
        return {
          BinaryExpression(node) {
            const { operator, right, parent } = node;
            // Only a string of exactly one separator counts, so `folder + '//'` passes, as does
            // the template `${folder}/`, which is not a binary expression.
            const appendsSeparator =
              operator === '+' && right.type === 'Literal' && (right.value === '/' || right.value === '\\');
            // The sum must be directly inside the call. `folder + '/' + name` is parsed as
            // `(folder + '/') + name`, so the part that ends in the separator has another sum as
            // its parent and is not reported.
            if (
              appendsSeparator &&
              parent.type === 'CallExpression' &&
              isMember(parent.callee, 'startsWith', 'endsWith', 'includes')
            ) {
              context.report({ node, messageId: 'hardcodedSeparator' });
            }
          },
        };
      },
    },
    'no-encoded-path': {
      meta: {
        type: 'problem',
        messages: {
          encodedPath:
            'The pathname of a file URL is encoded, so this fails in a folder whose name has a space or Japanese letters. ' +
            'Use join(import.meta.dirname, …) or fileURLToPath().',
        },
        schema: [],
      },
      create(context) {
        return {
          MemberExpression(node) {
            const { object } = node;
            // Looks only at `pathname` read directly from a `new` expression; a URL that was first
            // stored in a variable is not followed.
            if (!isMember(node, 'pathname') || object.type !== 'NewExpression') return;
            const [, base] = object.arguments;
            // Matches a second argument of the form `import.meta.url`, where `import.meta` is the
            // meta property. `new URL(address)` has no second argument, and in `new URL('/a',
            // address)` it is a plain identifier, so both pass.
            if (base && isMember(base, 'url') && base.object.type === 'MetaProperty') {
              context.report({ node, messageId: 'encodedPath' });
            }
          },
        };
      },
    },
  },
};
