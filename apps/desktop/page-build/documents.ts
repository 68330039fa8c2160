import type { Plugin } from 'vite';

const shippedPolicy = {
  'default-src': "'self'",
  'script-src': "'self'",
  'style-src': "'self' 'unsafe-inline'",
  'img-src': "'self' data: blob: http: https: file: thumbnail:",
  'connect-src': "'self'",
  'font-src': "'self'",
  'worker-src': "'self' blob:",
  'frame-src': "'self'",
  'object-src': "'none'",
  'base-uri': "'none'",
  'form-action': "'none'",
};

const inspectorAddress = 'http://localhost:8097';

// In development, hot module replacement needs inline scripts and a WebSocket.
const developmentPolicy = {
  ...shippedPolicy,
  'script-src': `'self' 'unsafe-inline' ${inspectorAddress}`,
  'connect-src': `'self' ws: ${inspectorAddress}`,
};

/** Adds the content security policy to every page. The policy is stricter in a build than in development. */
export function documentPolicy(): Plugin {
  return {
    name: 'document-policy',
    transformIndexHtml: {
      // Adds the policy last and at the top (`head-prepend`), so that it stands before the scripts of other plugins.
      order: 'post',
      handler: (_html, { server }) => {
        const policy = Object.entries(server ? developmentPolicy : shippedPolicy);
        const content = policy.map(([directive, sources]) => `${directive} ${sources}`).join('; ');
        return [{ tag: 'meta', attrs: { 'http-equiv': 'Content-Security-Policy', content }, injectTo: 'head-prepend' }];
      },
    },
  };
}

const attachInspector = `if (location.hostname === 'localhost') {
  const inspector = document.createElement('script');
  inspector.src = '${inspectorAddress}';
  document.head.append(inspector);
}`;

/** In development, loads the script of the standalone component inspector if the inspector is running. */
export function inspector(): Plugin {
  return {
    name: 'component-inspector',
    apply: 'serve',
    transformIndexHtml: () => [{ tag: 'script', children: attachInspector, injectTo: 'body-prepend' }],
  };
}
