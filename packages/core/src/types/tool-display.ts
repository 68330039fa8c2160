/** How a tool call is shown. It is stored with the call, so that a shared session needs no icon files. */
export interface ToolDisplayMeta {
  displayName: string;
  /** A data URL, or an emoji. */
  iconDataUrl?: string;
  description?: string;
  /** A built-in tool, a tool of a connected source, or a skill. */
  category: 'native' | 'source' | 'skill';
}
