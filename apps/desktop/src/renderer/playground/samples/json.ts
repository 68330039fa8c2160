/**
 * Turns sample values into JSON text with an indentation of two spaces, next to the samples
 * themselves. The package manifest is already text when it is exported, whereas the user profile
 * and the search results stay objects, so code that needs them as text has to convert them first.
 */
export const asJson = (value: unknown) => JSON.stringify(value, null, 2);

export const packageManifest = asJson({
  name: 'storefront',
  version: '1.2.0',
  scripts: { dev: 'node server.js --watch', build: 'node build.js', test: 'node --test' },
  dependencies: { '@example/charts': '^3.1.0', '@example/router': '^2.4.1' },
});

/**
 * The API keys are derived from three names: Development, at index 2, gets the id key-3 and the
 * day 12. The index is the last digit of the day, so the pattern gives valid days for at most ten
 * names.
 */
export const userProfile = {
  user: {
    id: 'user-1042',
    name: 'Mika Orrell',
    email: 'mika@example.com',
    role: 'admin',
    permissions: ['read', 'write', 'invite', 'billing'],
    metadata: {
      createdAt: '2025-03-04T09:12:00Z',
      lastLogin: '2026-02-09T16:40:00Z',
      loginCount: 342,
      preferences: { theme: 'dark', language: 'ja', notifications: { email: true, push: false, digest: true } },
    },
  },
  organization: {
    id: 'org-77',
    name: 'Wrenmoor Works',
    plan: 'enterprise',
    members: 47,
    features: ['sso', 'audit-log', 'exports', 'support'],
    billing: { plan: 'annual', status: 'active', nextInvoice: '2026-03-01', amount: 4999, currency: 'USD' },
  },
  apiKeys: ['Production', 'Staging', 'Development'].map((name, index) => ({
    id: `key-${index + 1}`,
    name,
    prefix: `sample-${name.toLowerCase()}...`,
    createdAt: `2026-01-1${index}`,
  })),
};

/**
 * The pagination is written by hand and has to follow the list: three results at ten per page make
 * a total of 3 and one page.
 */
export const searchResults = {
  status: 'success',
  data: {
    results: [
      { id: 1, title: 'Signing in', score: 0.95, tags: ['auth', 'guide'] },
      { id: 2, title: 'Refreshing a token', score: 0.87, tags: ['auth', 'tokens'] },
      { id: 3, title: 'Rate limits', score: 0.72, tags: ['limits'] },
    ],
    pagination: { page: 1, perPage: 10, total: 3, pages: 1 },
    meta: { requestId: 'request-5120', durationMs: 42, cacheHit: false },
  },
};
