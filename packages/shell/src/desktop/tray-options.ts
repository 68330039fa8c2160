export interface TrayOptions {
  /** The application's id, as in `ShellOptions`. */
  id: string;
  title: string;
  tooltip: string;
  /** A PNG file. If absent, the desktop shows an empty or a standard icon. */
  icon?: string;
  menu: TrayItem[];
  /** A click or double-click on the icon itself, whichever the desktop reports. */
  onActivate: () => void;
}

export type TrayItem =
  | { kind: 'action'; label: string; onClick: () => void }
  | { kind: 'check'; label: string; isChecked: boolean; onToggle: (isChecked: boolean) => void }
  | { kind: 'separator' };
