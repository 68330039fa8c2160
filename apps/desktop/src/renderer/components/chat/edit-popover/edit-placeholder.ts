/*
 * Chooses the field's placeholder: a list of short texts for inline edits, otherwise one sentence,
 * with the example appended if there is one.
 */
import type { EditConfig } from './edit-contexts.ts';

const COMPACT_PLACEHOLDERS = ['Just tell me what to change', 'Describe the update', 'What should I modify?'];

export function editPlaceholder({ inlineExecution, overridePlaceholder, example }: Partial<EditConfig>) {
  if (inlineExecution) return COMPACT_PLACEHOLDERS;
  const base = overridePlaceholder ?? "Describe what you'd like to change...";
  return example ? `${base.replace(/\.{3}$/, '')}, e.g., "${example}"` : base;
}
