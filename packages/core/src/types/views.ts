import type { EntityColor } from './entity-colors.ts';

/** A saved filter over a workspace's sessions. */
export interface ViewConfig {
  id: string;
  name: string;
  description?: string;
  color?: EntityColor;
  /** The view lists the sessions for which this expression is true, for example `hasUnread == true`. */
  expression: string;
}
