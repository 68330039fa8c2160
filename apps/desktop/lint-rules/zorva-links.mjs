// @ts-check
import { basename } from 'node:path';
import { isMember } from './syntax.mjs';

// Only the link interceptor and its fallback may call `openFile` directly. All other code must use the interceptor.
const interceptorFiles = ['App.tsx', 'useLinkInterceptor.ts'];

/** @type {import('./syntax.mjs').Plugin} */
export default {
  meta: { name: 'zorva-links' },
  rules: {
    'no-direct-file-open': {
      meta: {
        type: 'problem',
        docs: {
          description: 'Disallow direct window.appBridge.openFile() calls. Use onOpenFile from context instead.',
          category: 'Best Practices',
          recommended: true,
        },
        messages: {
          noDirectFileOpen:
            'Use onOpenFile from AppShellContext or PlatformContext instead of calling window.appBridge.openFile() directly. ' +
            'This ensures the link interceptor can show in-app previews for supported file types.',
        },
        schema: [],
      },
      create(context) {
        // Compares the complete base name, so `App.tsx` is exempt in any folder, but `MyApp.tsx`
        // is still checked.
        if (interceptorFiles.includes(basename(context.filename))) return {};
        return {
          CallExpression(node) {
            // Needs both names in a call, so `window.appBridge?.openFile(file)` is reported too. A
            // bare `appBridge.openFile(file)` passes because its object is not a member
            // expression, `["openFile"]` because its property is a literal, and
            // `open(window.appBridge.openFile)` because nothing calls the function there.
            if (isMember(node.callee, 'openFile') && isMember(node.callee.object, 'appBridge')) {
              context.report({ node, messageId: 'noDirectFileOpen' });
            }
          },
        };
      },
    },
  },
};
