import type { EntityColor } from './entity-colors.ts';

/** A saved filter over a workspace's sessions. */
export interface ViewConfig {
  id: string;
  name: string;
  description?: string;
  color?: EntityColor;
  /** Evaluated against each session's list record, for example `hasUnread == true`. */
  expression: string;
}
