import type { LabelConfig } from '@zorva-agent/core';
import { toSearchForm } from '@zorva-agent/core/utils';
import { bestScore, rank } from './scoring.ts';

export interface LabelMenuItem {
  label: string;
  config: LabelConfig;
  /** The names of the labels above this label, from the root down. */
  ancestors: string[];
}

/**
 * Returns the labels that can be added to the session, with parents before their children. A label with a value can be
 * added several times.
 */
export function offeredLabels(
  tree: readonly LabelConfig[],
  sessionLabels: readonly string[],
  ancestors: string[] = [],
): LabelMenuItem[] {
  return tree.flatMap((config) => [
    ...(sessionLabels.includes(config.id) ? [] : [{ label: config.name, config, ancestors }]),
    ...offeredLabels(config.children ?? [], sessionLabels, [...ancestors, config.name]),
  ]);
}

/** Added to the score of a label whose own name matches the query, so that it comes before the labels below it. */
const OWN_NAME_SCORE = 1000;

/** "pri/h" finds High below Priority. Each segment must match a part of the path after the previous match. */
export function filterItems(items: LabelMenuItem[], filter: string): LabelMenuItem[] {
  const segments = segmentsOf(filter);
  return segments.length > 0 ? rank(items, (item) => labelScore(item, segments)) : items;
}

export function filterSessionStatuses<Status extends { id: string; label: string }>(
  states: readonly Status[],
  filter: string,
): readonly Status[] {
  const [segment] = segmentsOf(filter);
  return segment ? rank(states, ({ id, label }) => bestScore([label, id], segment) || null) : states;
}

function segmentsOf(filter: string): string[] {
  return toSearchForm(filter)
    .split('/')
    .map((segment) => segment.trim())
    .filter(Boolean);
}

/** Searches ids as well as names, because ids can be typed without an input method. */
function labelScore({ ancestors, label, config }: LabelMenuItem, segments: string[]): number | null {
  const ownScore = bestScore([label, config.id], segments.at(-1) ?? '');
  const scoreAbove = ownScore > 0 ? pathScore(ancestors, segments.slice(0, -1)) : null;
  return scoreAbove === null ? pathScore(ancestors, segments) : OWN_NAME_SCORE + ownScore + scoreAbove;
}

function pathScore(names: string[], [segment, ...later]: string[]): number | null {
  if (segment === undefined) return 0;
  for (const [index, name] of names.entries()) {
    const score = bestScore([name], segment);
    if (score === 0) continue;
    const rest = pathScore(names.slice(index + 1), later);
    return rest === null ? null : score + rest;
  }
  return null;
}
