// @ts-check
import { isIdentifier, isMember } from './syntax.mjs';

/** @type {import('./syntax.mjs').Plugin} */
export default {
  meta: { name: 'zorva-agent' },
  rules: {
    'no-direct-navigation-state': {
      meta: {
        type: 'problem',
        docs: {
          description: 'Disallow direct calls to setSidebarMode outside the navigation event handler.',
          category: 'Best Practices',
          recommended: true,
        },
        messages: {
          noDirectCall:
            "Do not call 'setSidebarMode()' directly. " +
            'Use navigate(routes.xxx()) instead to ensure URL consistency, history tracking, and auto-selection. ' +
            'Only the handleSidebarNavigate event listener should call setSidebarMode. ' +
            'See the comment at line ~595 in AppShell.',
        },
        schema: [],
      },
      create(context) {
        // Without visitors the rule does nothing in other files. `AppShellContext.tsx` does not
        // contain `AppShell.tsx`, so it is left out too.
        if (!context.filename.includes('AppShell.tsx')) return {};
        return {
          CallExpression(node) {
            // The callee must be the bare name. `view.setSidebarMode(mode)` is a member expression
            // and passes.
            if (isIdentifier(node.callee, 'setSidebarMode') && !isInNavigationHandler(node)) {
              context.report({ node, messageId: 'noDirectCall' });
            }
          },
        };
      },
    },

    'no-localstorage': {
      meta: {
        type: 'suggestion',
        docs: {
          description: 'Disallow localStorage usage. Use file-based preferences instead.',
          category: 'Best Practices',
          recommended: true,
        },
        messages: {
          noLocalStorage:
            'Avoid localStorage in Zorva Agent. ' +
            'Store settings in ~/.zorva-agent/preferences.json using window.appBridge.readPreferences/writePreferences. ' +
            'See packages/shared/src/config/preferences for the preferences API.',
        },
        schema: [],
      },
      // Two visitors share the work: the first reports access to a member of the storage, the
      // second other mentions of the name. In `window.localStorage.setItem` both report, because
      // there the identifier is the property of `window.localStorage` and not the object of a
      // member expression.
      create(context) {
        return {
          MemberExpression(node) {
            const { object } = node;
            const isWindowStorage = isMember(object, 'localStorage') && isIdentifier(object.object, 'window');
            if (isIdentifier(object, 'localStorage') || isWindowStorage) {
              context.report({ node, messageId: 'noLocalStorage' });
            }
          },
          // Property names and object keys are identifiers too, so `frame.localStorage` and `{
          // localStorage: 1 }` are also reported.
          Identifier(node) {
            if (!isIdentifier(node, 'localStorage')) return;
            const { parent } = node;
            // The visitor above already reports `localStorage.anything`. A type annotation is allowed, because it
            // stores nothing.
            const isCovered = parent.type === 'MemberExpression' && parent.object === node;
            if (!isCovered && parent.type !== 'TSTypeReference') {
              context.report({ node, messageId: 'noLocalStorage' });
            }
          },
        };
      },
    },
  },
};

/** @param {import('./syntax.mjs').Node} node */
function isInNavigationHandler(node) {
  // Walks from the call out to the top of the file, so the call may be nested at any depth. In
  // `const handleSidebarNavigate = wrap(() => modes.forEach(() => setSidebarMode(mode)))` it
  // passes both arrow functions and both calls before it reaches the declarator with the right
  // name. A function declaration without a name has a null `id`, which `isIdentifier` accepts and
  // rejects as no match.
  for (let outer = node.parent; outer; outer = outer.parent) {
    if (
      (outer.type === 'VariableDeclarator' || outer.type === 'FunctionDeclaration') &&
      isIdentifier(outer.id, 'handleSidebarNavigate')
    ) {
      return true;
    }
  }
  return false;
}
