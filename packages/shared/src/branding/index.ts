export * from './logo.ts';

export const PRODUCT_NAME = 'Tolvan Rudozivori';
export const APP_ID = 'com.tolvan.rudozivori';
/** The name of the launcher, the desktop entry, the package and the window class. */
export const PROGRAM_ID = 'tolvan-agents';
/**
 * The URL scheme of links to the application, as in `tolvanrudozivori://…`. The pages always create links with this
 * scheme. So the application opens them even if another scheme is registered with the system.
 */
export const DEFAULT_DEEPLINK_SCHEME = 'tolvanrudozivori';

/** The base address of the service that shows shared sessions. If it is empty, sharing is disabled. */
export const VIEWER_URL = process.env.TOLVAN_VIEWER_URL ?? '';

/** The base address of the documentation website. If it is empty, the help entries say so. */
export const DOCS_URL = process.env.TOLVAN_DOCS_URL ?? '';

/** An MCP server with which every agent can search the documentation. */
export const DOCS_SERVER_URL = process.env.TOLVAN_DOCS_MCP_URL;
