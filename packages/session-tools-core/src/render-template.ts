/*
 * Fills an HTML template of a source with the model's data and writes the page into the session's
 * data folder. The source, the template and the rendering are dealt with in this order before the
 * write, so a refused call leaves no page behind. Problems that the validation finds in the data
 * do not stop the call, but are added to the answer as warnings. The answer contains the path,
 * because the model must put it into its preview block.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { reasonOf } from '@zorva-agent/core/utils';
import { defineTool, successResponse } from '@zorva-agent/shared/mcp';
import { getSessionDataPath } from '@zorva-agent/shared/sessions';
import { loadTemplate, renderMustache, validateTemplateData } from '@zorva-agent/shared/templates';
import { atomicWriteFileSync, createLogger, ensureFolder, firstFreeName, isEntryName } from '@zorva-agent/shared/utils';
import { getWorkspaceSourcesPath } from '@zorva-agent/shared/workspaces';
import * as z from 'zod';
import { failure, type SessionToolContext } from './context.ts';

const log = createLogger('session-tools');

export const renderTemplate = defineTool({
  name: 'render_template',
  displayName: 'Render Template',
  isHarmless: true,
  description: `Render a source's HTML template with data.

Some sources bring templates for rich views: an issue, a mail thread, a ticket. Their guide.md lists them under "Templates".

1. Fetch the data with the source's tools.
2. Call this tool with the source's slug, the template's id and the data.
3. Output an html-preview block with the answered path as "src".

Templates use Mustache syntax. The HTML is written into the session's data folder.`,
  input: z.object({
    source: z.string().describe('Source slug (e.g., "linear", "gmail")'),
    template: z.string().describe('Template ID (e.g., "issue-detail", "issue-list")'),
    data: z.record(z.string(), z.unknown()).describe('JSON data to render into the template'),
  }),
  run({ workspacePath, sessionId }: SessionToolContext, { source, template: id, data }) {
    const sourceFolder = join(getWorkspaceSourcesPath(workspacePath), source);
    // It is not enough that the folder exists. With ".." as the source, the joined path would be
    // the parent of the sources folder, which is no source.
    if (!isEntryName(source) || !existsSync(sourceFolder)) {
      return failure(`Error: Source "${source}" not found at ${sourceFolder}`);
    }
    const template = loadTemplate(sourceFolder, id);
    if (!template) {
      const expected = join(sourceFolder, 'templates', `${id}.html`);
      return failure(`Error: Template "${id}" not found for source "${source}".\n\nExpected file: ${expected}`);
    }
    let html: string;
    // Only an error of the rendering becomes an answer here. If the write below fails, the
    // exception leaves this method.
    try {
      html = renderMustache(template.content, data);
    } catch (error) {
      return failure(`Error rendering template "${id}": ${reasonOf(error)}`);
    }

    const folder = ensureFolder(getSessionDataPath(workspacePath, sessionId));
    const pathOf = (name: string) => join(folder, `${name}.html`);
    // The time keeps the pages of repeated calls apart, and the search for a free name covers two
    // calls in the same millisecond. The test must go through `pathOf`, because the names that it
    // receives have no ".html" ending.
    const path = pathOf(firstFreeName(`${source}-${id}-${Date.now()}`, (name) => existsSync(pathOf(name))));
    atomicWriteFileSync(path, html);

    // The data is validated after the write, so the page exists whatever the warnings say.
    const warnings = validateTemplateData(template.meta, data).map(({ message }) => `  - ${message}`);
    log.debug(`render_template succeeded: ${path} (${warnings.length} warnings)`);
    const advice =
      'The template was rendered but may have blank sections. Consider re-rendering with the missing fields.';
    return successResponse(
      [
        `Rendered template: ${template.meta.name}`,
        `Output: ${path}`,
        '',
        'Use this absolute path as the "src" value in your html-preview block.',
        ...(warnings.length > 0 ? ['', '⚠ Warnings:', ...warnings, advice] : []),
      ].join('\n'),
    );
  },
});
