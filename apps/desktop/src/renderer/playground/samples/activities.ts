import type { ActivityItem } from '@zorva-agent/ui/tools/activity.ts';
import { nativeToolIcons, sourceIcons } from '../registry/sample-icons.ts';

const loadTime = Date.now();

/**
 * Returns the time that was `seconds` before the page was loaded. It is relative to the loading, and not to the
 * present, so that a sample's times stay the same.
 */
export const secondsAgo = (seconds: number) => loadTime - seconds * 1000;

/** Returns a completed tool call at the top level, which began `age` seconds ago. `more` can override every field. */
export function toolActivity(
  id: string,
  age: number,
  toolName: string,
  toolInput: Record<string, unknown>,
  more?: Partial<ActivityItem>,
): ActivityItem {
  return { id, type: 'tool', status: 'completed', depth: 0, timestamp: secondsAgo(age), toolName, toolInput, ...more };
}

export interface ShellStep {
  /** The name of the program that the command runs. */
  program: string;
  icon: keyof typeof nativeToolIcons;
  command: string;
  description: string;
}

export function shellActivity(id: string, age: number, step: ShellStep, more?: Partial<ActivityItem>): ActivityItem {
  const { program, icon, ...input } = step;
  return toolActivity(id, age, 'Bash', input, {
    intent: input.description,
    toolDisplayMeta: { displayName: program, category: 'native', iconDataUrl: nativeToolIcons[icon] },
    ...more,
  });
}

export interface SourceStep {
  service: string;
  icon: keyof typeof sourceIcons;
  /** The full name of the tool: `mcp__<server>__<tool>`. */
  toolName: string;
  input: Record<string, unknown>;
  intent: string;
  displayName: string;
}

export function sourceActivity(id: string, age: number, step: SourceStep, more?: Partial<ActivityItem>): ActivityItem {
  const { service, icon, toolName, intent, displayName } = step;
  const input = { ...step.input, _intent: intent, _displayName: displayName };
  return toolActivity(id, age, toolName, input, {
    intent,
    displayName,
    toolDisplayMeta: { displayName: service, category: 'source', iconDataUrl: sourceIcons[icon] },
    ...more,
  });
}
