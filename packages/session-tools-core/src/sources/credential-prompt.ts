/*
 * Asks the user for a source's credential by handing a request for a form to the session. The tool
 * loads the configuration, settles the mode and the header names, and lets `findMisfit` refuse
 * what the source could not use. The callback comes last, so a refused call shows no form. The
 * answer returns without waiting for the user and contains none of the entered values.
 */
import type { CredentialInputMode, FolderSourceConfig } from '@zorva-agent/core';
import { AUTH_TOOLS } from '@zorva-agent/shared/auth';
import { defineTool, errorResponse, successResponse } from '@zorva-agent/shared/mcp';
import { loadSourceConfig } from '@zorva-agent/shared/sources';
import * as z from 'zod';
import { beginRequest, signInInput, type SourceToolContext } from './sign-in-request.ts';

/**
 * Can be shared because `describe` returns a new schema and leaves this one as it is.
 */
const text = z.string().optional();

export const credentialPromptTool = defineTool({
  name: AUTH_TOOLS.credential,
  displayName: 'Enter Credentials',
  description: `Prompt the user to enter credentials for a source.

For a source that does not sign in with OAuth. The user sees a secure form, whose values you never get to see. Its fields follow the mode:
- \`bearer\`: one token field (bearer token or API key)
- \`basic\`: user name and password
- \`header\`: an API key, with the name of its header shown
- \`query\`: an API key that is sent as a query parameter
- \`multi-header\`: one value for each of the source's \`api.headerNames\`

**IMPORTANT:** After calling this tool, execution will be paused for user input.`,
  input: signInInput.extend({
    mode: z.enum(['bearer', 'basic', 'header', 'query', 'multi-header']).describe('Type of credential input'),
    labels: z.object({ credential: text, username: text, password: text }).optional().describe('Custom field labels'),
    description: text.describe('Description shown to user'),
    hint: text.describe('Hint about where to find credentials'),
    headerNames: z
      .array(z.string())
      .optional()
      .describe('Header names for multi-header auth (e.g., ["DD-API-KEY", "DD-APPLICATION-KEY"])'),
    passwordRequired: z.boolean().optional().describe('For basic auth: whether password is required'),
  }),
  run(context: SourceToolContext, { sourceSlug, ...form }) {
    const config = loadSourceConfig(context.workspacePath, sourceSlug);
    if (!config) return errorResponse(`Source '${sourceSlug}' not found.`);
    const api = config.type === 'api' ? config.api : undefined;
    // An empty list from the agent is kept, not replaced by the configured names, and `findMisfit`
    // then compares it with them.
    const headerNames = form.headerNames ?? api?.headerNames;
    // Header names outrank the requested mode: "header" for a source with the names A and B
    // becomes "multi-header".
    const mode = headerNames?.length ? 'multi-header' : form.mode;
    // Compares with undefined because false is also a value that only makes sense for basic auth.
    // The message quotes the mode that the agent sent, not the settled one.
    if (form.passwordRequired !== undefined && mode !== 'basic') {
      return errorResponse(
        `passwordRequired parameter only applies to basic auth mode. You specified mode="${form.mode}" with passwordRequired=${form.passwordRequired}.`,
      );
    }
    const misfit = findMisfit(config, mode, headerNames ?? []);
    if (misfit) return errorResponse(`Source '${sourceSlug}' ${misfit}`);

    // `mode` and `headerNames` must follow `...form`, so that the settled values replace the ones
    // the agent sent.
    context.callbacks.onAuthRequest({
      type: 'credential',
      ...beginRequest('cred', context, config),
      ...form,
      mode,
      headerName: api?.headerName,
      headerNames,
    });
    return successResponse(`Authentication requested for '${config.name}'. Waiting for user input.`);
  },
});

/**
 * Explains why the source could never use the credential, and what to change. Returns null if the source can use it.
 */
function findMisfit(config: FolderSourceConfig, mode: CredentialInputMode, names: string[]): string | null {
  if (config.type === 'local') return 'is a local folder, which takes no credential.';
  if (config.type === 'mcp' && config.mcp.transport === 'stdio') {
    return 'is a local program, which gets no stored credential. What it needs goes into "mcp.env" in config.json.';
  }
  // Only APIs and remote MCP servers get this far, and both have an `authType`.
  const { authType } = config.type === 'api' ? config.api : config.mcp;
  const field = `"${config.type}.authType"`;
  if (authType === 'none') return `sends no credential. Set ${field} in config.json first.`;
  if (config.type === 'mcp') {
    return mode === 'basic' || mode === 'multi-header'
      ? 'is an MCP server, which takes a token. Use mode "bearer".'
      : null;
  }

  const configured = config.api.headerNames ?? [];
  // Compares the names regardless of their order. With A and B configured, B and A pass, A and C
  // fail because B is missing, and an empty list fails by its length.
  if (configured.length !== names.length || configured.some((name) => !names.includes(name))) {
    return `has the header names ${JSON.stringify(configured)}. Leave headerNames out, or set "api.headerNames" in config.json first.`;
  }
  if (mode === 'multi-header') {
    // Reached when the agent asks for "multi-header" and neither the call nor the configuration
    // names a header.
    if (names.length === 0) return 'names no headers. Set "api.headerNames" in config.json first.';
    return authType === 'header'
      ? null
      : `has header names, which are sent only when ${field} is "header". Change config.json first.`;
  }
  // Only basic auth needs a form of its own, with two fields. The other modes each ask for a
  // single value, so "header" is accepted for a source with the auth type "bearer", but "basic" is
  // not.
  return (mode === 'basic') === (authType === 'basic')
    ? null
    : `has the auth type "${authType}". Use mode "${authType}", or change ${field} in config.json first.`;
}
