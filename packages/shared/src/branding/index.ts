export * from './logo.ts';

export const PRODUCT_NAME = 'Tolvan Rudozivori';
export const APP_ID = 'com.tolvan.rudozivori';
/** Names the launcher, the desktop entry, the package and the windows' class. */
export const PROGRAM_ID = 'tolvan-agents';
/** The scheme that pages write into their links, whichever the system has been told of. */
export const DEFAULT_DEEPLINK_SCHEME = 'tolvanrudozivori';

/** The base address of the service that shows shared sessions. Sharing is off without one. */
export const VIEWER_URL = process.env.TOLVAN_VIEWER_URL ?? '';

/** The base address of the documentation site. Without one, the help entries say so. */
export const DOCS_URL = process.env.TOLVAN_DOCS_URL ?? '';

/** An MCP server in which every agent can search the documentation. */
export const DOCS_SERVER_URL = process.env.TOLVAN_DOCS_MCP_URL;
