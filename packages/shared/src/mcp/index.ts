export { BLOCKED_ENV_VARS, childEnvironment } from './child-environment.ts';
export { validateMcpConnection, type InspectOptions, type McpValidationResult } from './inspect.ts';
export { handleLargeResponse, type ToolContext, type ToolResponse } from './large-responses.ts';
export { defineTool, errorResponse, successResponse, type Tool, type ToolAnswer } from './tool.ts';
export { getToolProgram, setToolProgramFolder, type ToolProgram } from './tool-programs.ts';
export {
  callTool,
  createInProcessServer,
  createProgramTools,
  describeTool,
  type ToolServerOptions,
} from './tool-server.ts';
