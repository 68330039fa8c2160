export { BLOCKED_ENV_VARS, childEnvironment } from './child-environment.ts';
export { inspectMcpServer, type InspectOptions, type McpValidationResult } from './inspect.ts';
export { runStdioProgram, StartRefusal, type StdioProgram } from './stdio-program.ts';
export { defineTool, errorResponse, successResponse, type Tool, type ToolAnswer } from './tool.ts';
export { getToolProgram, setToolProgramFolder, type ToolProgram } from './tool-programs.ts';
export { callTool, createInProcessServer, createToolServer, type ToolServerOptions } from './tool-server.ts';
