export { formatBytes } from './downloads.ts';
export { buildUrl, redactorOf, RequestTimeout, sendApiRequest, type ApiAccess, type ApiRequest } from './request.ts';
export { createApiTool, type ApiToolContext } from './tool.ts';
