import type { SkillMetadata } from '@zorva-agent/core';
import * as z from 'zod';
import { validateIconValue } from '../icons/index.ts';
import { createLogger } from '../utils/index.ts';
import { writtenText } from '../validation/index.ts';
import { splitFrontMatter } from './front-matter.ts';

const log = createLogger('skills');
const texts = z.array(z.string()).optional();
const filledText = (advice: string) => writtenText.pipe(z.string().min(1, advice));

/** The front matter of a skill's file. Unknown fields are allowed. */
export const SkillMetadataSchema = z.looseObject({
  name: filledText("Add a 'name' field with a human-readable title (e.g., 'Git Commit Helper')"),
  description: filledText(
    "Add a 'description' field explaining what this skill does and when to use it (1-2 sentences)",
  ),
  globs: texts,
  alwaysAllow: texts,
});

/** The schema for loading a skill. An invalid list counts as missing, so that the skill can still be used. */
const loadedSchema = SkillMetadataSchema.extend({ globs: texts.catch(undefined), alwaysAllow: texts.catch(undefined) });

/** Returns null if the front matter lacks a name or a description. */
export function parseSkillFile(text: string): { metadata: SkillMetadata; body: string } | null {
  try {
    const { data, body } = splitFrontMatter(text);
    const { name, description, globs, alwaysAllow, icon, requiredSources } = loadedSchema.parse(data);
    const metadata = {
      name,
      description,
      globs,
      alwaysAllow,
      icon: validateIconValue(icon, 'skills'),
      requiredSources: normalizeRequiredSources(requiredSources),
    };
    return { metadata, body };
  } catch (error) {
    log.debug('Not a skill file:', error);
    return null;
  }
}

export function formatSkillFile(
  metadata: Pick<SkillMetadata, 'name' | 'description' | 'icon'>,
  content: string,
): string {
  const { name, description, icon } = metadata;
  // Values are written as JSON strings, because these are also valid YAML and can contain any character.
  const fields = Object.entries({ name, description, ...(icon && { icon }) });
  return ['---', ...fields.map(([key, value]) => `${key}: ${JSON.stringify(value)}`), '---', '', content].join('\n');
}

/** Returns the slugs in `value`, which may be a list or a single slug. Leaves out empty slugs and duplicates. */
export function normalizeRequiredSources(value: unknown): string[] | undefined {
  const entries: unknown[] = Array.isArray(value) ? value : [value];
  const slugs = entries.flatMap((entry) => (typeof entry === 'string' && entry.trim()) || []);
  return slugs.length > 0 ? [...new Set(slugs)] : undefined;
}
