import { createAppBridge, type Link } from './create-app-bridge.ts';

// The desktop shell runs this script before the page's own scripts, inside a function that defines `link`.
declare const link: Link;

// The property is neither writable nor configurable, so that no script of the page can replace it.
Object.defineProperty(window, 'appBridge', { value: createAppBridge(link), enumerable: true });
