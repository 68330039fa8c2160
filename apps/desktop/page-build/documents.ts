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

// Module replacement needs an inline script and a WebSocket.
const developmentPolicy = {
  ...shippedPolicy,
  'script-src': `'self' 'unsafe-inline' ${inspectorAddress}`,
  'connect-src': `'self' ws: ${inspectorAddress}`,
};

/** Writes the content security policy into every page document: strict when shipped, looser in development. */
export function documentPolicy(): Plugin {
  return {
    name: 'document-policy',
    transformIndexHtml: {
      // After all others, so that it stands before every script that they add.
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

/** In development, attaches the standalone component inspector when one is running. */
export function inspector(): Plugin {
  return {
    name: 'component-inspector',
    apply: 'serve',
    transformIndexHtml: () => [{ tag: 'script', children: attachInspector, injectTo: 'body-prepend' }],
  };
}
