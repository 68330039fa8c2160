/** The colour of a status, a label, a view or a source: a colour of the theme, or a CSS colour. */
export type EntityColor = SystemColor | CustomColor;

/** A colour of the theme, such as "accent" or "accent/50". The number is an opacity in percent. */
export type SystemColor = SystemColorName | `${SystemColorName}/${number}`;

export type SystemColorName = 'accent' | 'info' | 'success' | 'destructive' | 'foreground';

/** CSS colours. If `dark` is absent, it is derived from `light`. */
interface CustomColor {
  light: string;
  dark?: string;
}
