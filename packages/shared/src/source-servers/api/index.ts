export { formatBytes } from './downloads.ts';
export * from './request.ts';
export * from './tool.ts';
