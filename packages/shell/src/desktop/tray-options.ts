export interface TrayOptions {
  /** The application's id, as in `ShellOptions`. */
  id: string;
  title: string;
  tooltip: string;
  /** A PNG file. If absent, the desktop shows a standard icon or an empty place. */
  icon?: string;
  menu: TrayItem[];
  /** Called at a click or a double-click on the icon. The desktop decides which of them counts. */
  onActivate: () => void;
}

export type TrayItem =
  | { kind: 'action'; label: string; onClick: () => void }
  | { kind: 'check'; label: string; isChecked: boolean; onToggle: (isChecked: boolean) => void }
  | { kind: 'separator' };
