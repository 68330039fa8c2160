import type { EntityColor } from './entity-colors.ts';

/** A status that the sessions of a workspace can have, such as "done". */
export interface StatusConfig {
  id: string;
  label: string;
  color?: EntityColor;
  /** An emoji or a web address. If absent, the icon is a file in the workspace's folder. */
  icon?: string;
  /** Sessions with an open status are in the inbox. Sessions with a closed status are completed. */
  category: 'open' | 'closed';
  /** The status can neither be deleted nor moved to the other category. */
  isFixed: boolean;
  /** The status came with the application. It can be changed, but not deleted. */
  isDefault: boolean;
  order: number;
}
