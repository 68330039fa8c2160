import type { EntityColor } from './entity-colors.ts';

/** A session status of a workspace. */
export interface StatusConfig {
  id: string;
  label: string;
  color?: EntityColor;
  /** An emoji or a web address; without one, the status has an icon file. */
  icon?: string;
  /** An open session is in the inbox, a closed one is completed. */
  category: 'open' | 'closed';
  /** Neither deleted nor moved to the other category. */
  isFixed: boolean;
  /** Came with the application: can be changed, not deleted. */
  isDefault: boolean;
  order: number;
}
