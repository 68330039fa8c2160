import type { ActivityItem } from '@zorva-agent/ui/tools/activity.ts';
import { nativeToolIcons, sourceIcons } from '../registry/sample-icons.ts';

const loadTime = Date.now();

/** The samples' times stand still: all count back from when the page was loaded. */
export const secondsAgo = (seconds: number) => loadTime - seconds * 1000;

/** A finished call at the top level, `age` seconds ago, unless `more` says otherwise. */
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
  /** The name of the program that does the work. */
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
  /** In full: mcp__<server>__<tool>. */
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
