/*
 * Turns the command line into a set of API tools and hands it to `runStdioProgram`. `start` takes
 * the slugs from the config file, finds the workspace folder, loads the matching sources there and
 * builds one tool for each source of type "api". If no such source remains, it refuses to start.
 */
import { resolve } from 'node:path';
import { reasonOf } from '@zorva-agent/core/utils';
import { getWorkspaceByNameOrId } from '@zorva-agent/shared/config';
import { createProgramTools } from '@zorva-agent/shared/mcp';
import { runStdioProgram, StartRefusal } from '@zorva-agent/shared/mcp/stdio-program';
import { createApiTool } from '@zorva-agent/shared/source-servers/api';
import { getSourcesBySlugs } from '@zorva-agent/shared/sources';
import { readJsonFileSync } from '@zorva-agent/shared/utils';
import * as z from 'zod';

// Provides the tools of a session's REST APIs as a separate program. The program receives only the names of the
// sources. It reads their configuration from the workspace, and their credentials from the sealed store.

const configSchema = z.object({ sources: z.array(z.object({ slug: z.string() })).default([]) });

runStdioProgram({
  name: 'Bridge server',
  nameInSentence: 'bridge server',
  switches: ['--config', '--session', '--workspace'],
  start({ '--config': configFile, '--session': session, '--workspace': workspaceId }) {
    if (!configFile) throw new StartRefusal('Usage: bridge-mcp-server --config <path> [--session <path>]');
    const slugs = readSlugs(configFile);
    // A session folder lies two levels below the workspace: "/w/sessions/a" gives "/w".
    // `--workspace` is looked up only without `--session`. If neither gives a folder, the source
    // list stays empty.
    const root = session ? resolve(session, '..', '..') : workspaceId && getWorkspaceByNameOrId(workspaceId)?.rootPath;
    const sources = root ? getSourcesBySlugs(root, slugs).filter(({ config }) => config.type === 'api') : [];
    if (sources.length === 0) throw new StartRefusal('No sources configured');
    return {
      name: 'zorva-agent-api-bridge',
      version: '0.3.1',
      tools: createProgramTools({
        tools: sources.map(createApiTool),
        context: { sessionPath: session && resolve(session) },
        toError: (text) => ({ text, isError: true }),
      }),
      startedLine: `Bridge MCP Server started with ${sources.length} API sources`,
    };
  },
});

function readSlugs(file: string): string[] {
  try {
    // The set drops repeated slugs and keeps the order of first appearance. A file without
    // `sources` passes here as an empty list, and `start` then refuses it.
    return [...new Set(configSchema.parse(readJsonFileSync(file)).sources.map(({ slug }) => slug))];
  } catch (error) {
    throw new StartRefusal(`Failed to load config from ${file}: ${reasonOf(error)}`);
  }
}
