export * from './child-environment.ts';
export * from './inspect.ts';
export * from './large-responses.ts';
export * from './tool.ts';
export * from './tool-programs.ts';
export * from './tool-server.ts';
