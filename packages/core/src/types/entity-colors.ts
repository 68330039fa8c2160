/** The colour of a status, a label, a view or a source: one of the theme's, or one of its own. */
export type EntityColor = SystemColor | CustomColor;

/** Follows the theme. The number is an opacity in percent. */
export type SystemColor = SystemColorName | `${SystemColorName}/${number}`;

export type SystemColorName = 'accent' | 'info' | 'success' | 'destructive' | 'foreground';

/** CSS colours. If `dark` is absent, it is derived from `light`. */
export interface CustomColor {
  light: string;
  dark?: string;
}
