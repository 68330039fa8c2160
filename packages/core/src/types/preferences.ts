/** Facts about the user, which every agent receives. */
export interface UserPreferences {
  name?: string;
  timezone?: string;
  location?: { city?: string; region?: string; country?: string };
  language?: string;
  notes?: string;
  diffViewer?: Partial<DiffViewerSettings>;
  updatedAt?: number;
}

export interface DiffViewerSettings {
  diffStyle: 'unified' | 'split';
  /** Removes the background colour of changed lines. */
  disableBackground: boolean;
}
