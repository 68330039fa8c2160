import type { LabelConfig } from '@zorva-agent/core';

/** Relative to the workspace's folder. */
export const LABEL_CONFIG_FILE = 'labels/config.json';

/** The content of the labels file. Unknown fields are kept. */
export interface WorkspaceLabelConfig {
  version: number;
  /** The top-level labels, in the order in which they are shown. */
  labels: LabelConfig[];
}

/** The labels of a new workspace. */
export function getDefaultLabelConfig(): WorkspaceLabelConfig {
  return {
    version: 1,
    labels: [
      label('development', 'Development', '#3B82F6', '#60A5FA', [
        label('code', 'Code', '#4F46E5', '#818CF8'),
        label('bug', 'Bug', '#0EA5E9', '#38BDF8'),
        label('automation', 'Automation', '#06B6D4', '#22D3EE'),
      ]),
      label('content', 'Content', '#8B5CF6', '#A78BFA', [
        label('writing', 'Writing', '#7C3AED', '#C4B5FD'),
        label('research', 'Research', '#A855F7', '#C084FC'),
        label('design', 'Design', '#D946EF', '#E879F9'),
      ]),
      { ...label('priority', 'Priority', '#F59E0B', '#FBBF24'), valueType: 'number' },
      { id: 'project', name: 'Project', color: 'foreground/50', valueType: 'string' },
    ],
  };
}

function label(id: string, name: string, light: string, dark: string, children?: LabelConfig[]): LabelConfig {
  return { id, name, color: { light, dark }, ...(children && { children }) };
}
