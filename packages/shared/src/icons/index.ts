export * from './files.ts';
export * from './logos.ts';
export { urlExists } from './site-icons.ts';
export * from './status-icons.ts';
export * from './values.ts';
