import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { createLogger, isEntryName } from '../utils/index.ts';

const log = createLogger('templates');

/** The data in the comment at the beginning of a template. */
export interface TemplateMeta {
  id: string;
  name: string;
  description: string;
  required: string[];
  optional: string[];
}

export interface LoadedTemplate {
  meta: TemplateMeta;
  /** The whole file, including its header. */
  content: string;
  filePath: string;
}

export interface TemplateWarning {
  field: string;
  message: string;
}

/** Returns null if the source has no such template. If the file has no header with a name, the file's name is used. */
export function loadTemplate(sourceFolder: string, id: string): LoadedTemplate | null {
  const filePath = join(sourceFolder, 'templates', `${id}.html`);
  if (!isEntryName(id) || !existsSync(filePath)) {
    log.debug(`Template file not found: ${filePath}`);
    return null;
  }
  let content: string;
  try {
    content = readFileSync(filePath, 'utf8');
  } catch (error) {
    log.debug(`Failed to read template ${filePath}:`, error);
    return null;
  }
  const meta = parseTemplateHeader(content);
  if (!meta) log.debug(`No valid header in template: ${filePath}`);
  return { meta: meta ?? { id, name: id, description: '', required: [], optional: [] }, content, filePath };
}

export function parseTemplateHeader(text: string): TemplateMeta | null {
  const header = /^\s*<!--(.*?)-->/s.exec(text)?.[1] ?? '';
  // A value may also stand on the next line, unless that line begins with another tag.
  const tag = (name: string) =>
    new RegExp(`@${name}\\s+(?:(?=@(?:template|name|description|required|optional)\\b)|(.*))`)
      .exec(header)?.[1]
      ?.trim() ?? '';
  const list = (name: string) =>
    tag(name)
      .split(',')
      .map((item) => item.trim())
      .filter(Boolean);
  const id = tag('template');
  if (!id) return null;
  return {
    id,
    name: tag('name') || id,
    description: tag('description'),
    required: list('required'),
    optional: list('optional'),
  };
}

export function validateTemplateData({ required }: TemplateMeta, data: Record<string, unknown>): TemplateWarning[] {
  return required
    .filter((field) => !Object.hasOwn(data, field) || data[field] === null)
    .map((field) => ({ field, message: `Missing required field: "${field}"` }));
}
