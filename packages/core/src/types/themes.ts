/** CSS colours. Absent colours come from the base style sheet. */
export interface ThemeColors {
  background?: string;
  foreground?: string;
  accent?: string;
  info?: string;
  success?: string;
  destructive?: string;
  paper?: string;
  navigator?: string;
  input?: string;
  popover?: string;
  /** A variant of `popover` that is always opaque. */
  popoverSolid?: string;
}

/** The part of a theme that changes how pages look. */
export interface ThemeOverrides extends ThemeColors {
  /** "solid" when absent. */
  mode?: 'solid' | 'scenic';
  /** A URL, or a file in the same folder as the theme's file. */
  backgroundImage?: string;
  /** Colours that replace the ones above while the dark appearance is used. */
  dark?: ThemeColors;
}

/** The file of a preset theme. */
export interface ThemeFile extends ThemeOverrides {
  name?: string;
  description?: string;
  author?: string;
  license?: string;
  source?: string;
  supportedModes?: ('light' | 'dark')[];
  shikiTheme?: ShikiThemeConfig;
}

/** Names of the colour themes for code. */
export interface ShikiThemeConfig {
  light?: string;
  dark?: string;
}

export interface PresetTheme {
  id: string;
  path: string;
  theme: ThemeFile;
}
