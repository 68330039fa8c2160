/** A goal of an agent that is defined in a workspace. */
export interface Objective {
  id: string;
  title: string;
  agentSlug: string;
  status: ObjectiveStatus;
  keyResults: KeyResult[];
  dueDate?: number;
  createdAt: number;
  updatedAt: number;
}

export type ObjectiveStatus = 'active' | 'completed' | 'paused';

export interface KeyResult {
  id: string;
  title: string;
  targetValue: number;
  currentValue: number;
  unit: string;
  /** Oldest first. */
  checkInHistory: CheckIn[];
}

export interface CheckIn {
  id: string;
  /** The new current value of the key result. */
  value: number;
  note?: string;
  sessionId?: string;
  createdAt: number;
}
