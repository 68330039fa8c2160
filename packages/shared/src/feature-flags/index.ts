/** Unfinished features, switched when the application is built. */
export const FEATURE_FLAGS = {
  /** Sources bring HTML templates, which a session tool renders. */
  sourceTemplates: false,
  /** Asks for the fast variant of the model that has one. */
  fastMode: false,
} as const;
