import { type Route, routes } from '../../shared/routes.ts';
import { reportFailure } from './failure.ts';

export { type Route, routes };

export const NAVIGATE_EVENT = 'zorva-agent-navigate';

declare global {
  interface WindowEventMap {
    [NAVIGATE_EVENT]: CustomEvent<{ route?: Route } | null>;
  }
}

/** The URL scheme of links to the application. The main process accepts this scheme even if another one is configured. */
const LINK_SCHEME = 'tolvanrudozivori';

/** Shows a view or runs an action. Can be called from everywhere in the page. */
export function navigate(route: Route): void {
  window.dispatchEvent(new CustomEvent(NAVIGATE_EVENT, { detail: { route }, bubbles: true }));
}

/** Opens the route in a new window without sidebars. */
export function openInNewWindow(route: Route): void {
  window.appBridge
    .openUrl(`${LINK_SCHEME}://${route}${route.includes('?') ? '&' : '?'}window=focused`)
    .catch((error: unknown) => reportFailure('ウィンドウを開けませんでした', error));
}
