import type { EntityColor } from './entity-colors.ts';

/** A node of a workspace's label tree. */
export interface LabelConfig {
  /** Unique in the whole tree. */
  id: string;
  name: string;
  color?: EntityColor;
  icon?: string;
  /**
   * The type of the value that follows the label, such as "number" for "priority::3". Absent for a label without a
   * value.
   */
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
  /**
   * The label's value, for example "$1-$2" for the first two capture groups of `pattern`. By default, the value is the
   * first group.
   */
  valueTemplate?: string;
  description?: string;
}

export interface CreateLabelInput {
  name: string;
  color?: EntityColor;
  valueType?: LabelValueType;
  parentId?: string;
}
