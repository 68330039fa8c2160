import { createAppBridge, type Link } from './create-app-bridge.ts';

// The desktop shell runs this script before the page's own, in a closure that holds `link`.
declare const link: Link;

// Neither writable nor configurable: no script of the page can put another object in its place.
Object.defineProperty(window, 'appBridge', { value: createAppBridge(link), enumerable: true });
