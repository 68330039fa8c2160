import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { SourceGuide } from '@zorva-agent/core';
import { atomicWriteFileSync, ensureFolder, safeJsonParse } from '../utils/index.ts';
import { ensureSourcesDir, getSourcePath } from './layout.ts';

// The guide that an agent reads before it uses a source.

const guideFile = (workspaceRoot: string, slug: string) => join(getSourcePath(workspaceRoot, slug), 'guide.md');

/** Returns null if the guide is missing or unreadable. */
export function loadSourceGuide(workspaceRoot: string, slug: string): SourceGuide | null {
  try {
    return parseGuideMarkdown(readFileSync(guideFile(workspaceRoot, slug), 'utf8'));
  } catch {
    return null;
  }
}

/** Writes only `raw`. The other fields are derived from it when the guide is read. */
export function saveSourceGuide(workspaceRoot: string, slug: string, { raw }: SourceGuide): void {
  ensureSourcesDir(workspaceRoot);
  ensureFolder(getSourcePath(workspaceRoot, slug));
  atomicWriteFileSync(guideFile(workspaceRoot, slug), raw);
}

export function parseGuideMarkdown(raw: string): SourceGuide {
  const guide: SourceGuide = { raw };
  for (const section of raw.split(/^(?=## )/m)) {
    const [firstLine = '', ...lines] = section.split('\n');
    const content = lines.join('\n').trim();
    switch (firstLine.trimEnd().toLowerCase()) {
      case '## scope':
        guide.scope = content;
        break;
      case '## guidelines':
        guide.guidelines = content;
        break;
      case '## context':
        guide.context = content;
        break;
      case '## api notes':
        guide.apiNotes = content;
        break;
      case '## cache':
        guide.cache = parseCache(content);
    }
  }
  return guide;
}

function parseCache(content: string): unknown {
  const [, json] = /^```json\s*\n([^]*?)^```\s*$/m.exec(content) ?? [];
  if (json === undefined) return undefined;
  try {
    return safeJsonParse(json);
  } catch {
    // The cache section is not valid JSON. The error is ignored, because agents can still read the section in the
    // guide's text.
    return undefined;
  }
}
