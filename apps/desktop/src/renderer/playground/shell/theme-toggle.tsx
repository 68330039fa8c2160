/*
 * Lets the user switch between the light, dark and system themes; the theme context holds the
 * mode.
 */
import { Monitor, Moon, Sun } from 'lucide-react';
import { useTheme } from '@/context/theme.tsx';
import { Segment, Segments } from './segments.tsx';

/**
 * The first item is the mode itself, and `as const` keeps its literal type for `setMode`.
 */
const MODES = [
  ['light', 'Light', Sun],
  ['dark', 'Dark', Moon],
  ['system', 'System', Monitor],
] as const;

export function ThemeToggle() {
  const { mode, setMode } = useTheme();
  // On narrow windows the labels are hidden visually but still name the buttons for screen
  // readers.
  return (
    <Segments label="Theme">
      {MODES.map(([each, label, Icon]) => (
        <Segment key={each} title={label} isChosen={each === mode} onClick={() => setMode(each)}>
          <Icon className="size-3.5" />
          <span className="max-lg:sr-only">{label}</span>
        </Segment>
      ))}
    </Segments>
  );
}
