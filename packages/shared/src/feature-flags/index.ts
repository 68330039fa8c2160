/** Unfinished features. They are switched on or off when the application is built. */
export const FEATURE_FLAGS = {
  /** A source may include HTML templates, which a session tool renders. */
  sourceTemplates: false,
  /** Uses the fast variant of a model, if it has one. */
  fastMode: false,
} as const;
