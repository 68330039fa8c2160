import type { Tool } from '@zorva-agent/shared/mcp';
import { credentialPromptTool } from './credential-prompt.ts';
import { oauthTriggerTools } from './oauth-triggers.ts';
import type { SourceToolContext } from './sign-in-request.ts';
import { sourceTestTool } from './source-test.ts';

export type { SourceToolContext };

/** These tools only ask the user to sign in. They change nothing themselves. */
export const signInTools: Tool<SourceToolContext>[] = [...oauthTriggerTools, credentialPromptTool];

export const sourceTools: Tool<SourceToolContext>[] = [sourceTestTool, ...signInTools];
