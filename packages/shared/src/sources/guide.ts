import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { SourceGuide } from '@zorva-agent/core';
import { atomicWriteFileSync, ensureFolder, safeJsonParse } from '../utils/index.ts';
import { ensureSourcesDir, getSourcePath } from './layout.ts';

// What an agent reads before it uses a source.

const guideFile = (workspaceRoot: string, slug: string) => join(getSourcePath(workspaceRoot, slug), 'guide.md');

/** Null when there is no guide that can be read. */
export function loadSourceGuide(workspaceRoot: string, slug: string): SourceGuide | null {
  try {
    return parseGuideMarkdown(readFileSync(guideFile(workspaceRoot, slug), 'utf8'));
  } catch {
    return null;
  }
}

/** Writes the whole text. The sections are only read. */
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
    // The text as a whole still says what is meant.
    return undefined;
  }
}
