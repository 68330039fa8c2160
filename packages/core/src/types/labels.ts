import type { EntityColor } from './entity-colors.ts';

/** A node of a workspace's label tree. */
export interface LabelConfig {
  /** Unique in the whole tree. */
  id: string;
  name: string;
  color?: EntityColor;
  icon?: string;
  /** Absent for a label without a value. */
  valueType?: LabelValueType;
  autoRules?: AutoLabelRule[];
  children?: LabelConfig[];
}

export type LabelValueType = 'string' | 'number' | 'date';

/** Adds the label to a session when a user message matches `pattern`. The label's value comes from the matched text. */
export interface AutoLabelRule {
  /** A regular expression. */
  pattern: string;
  flags?: string;
  /** "$1" and so on stand for the capture groups. Without a template, the first group is the value. */
  valueTemplate?: string;
  description?: string;
}

export interface CreateLabelInput {
  name: string;
  color?: EntityColor;
  valueType?: LabelValueType;
  parentId?: string;
}
