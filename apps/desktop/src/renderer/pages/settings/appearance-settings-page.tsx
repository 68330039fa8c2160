/*
 * Lets the person choose the app's colour mode, theme and font, a theme for each workspace, and
 * some display switches. App-wide looks come from the theme context and apply through its setters,
 * while the preset list and the stored workspace themes are loaded over the bridge. A workspace
 * row writes its choice through the context and then reloads the shared map of workspace themes,
 * from which its stored value comes. The page waits until the loaded values are present.
 */
import type { Workspace } from '@zorva-agent/core';
import { useAtom, useAtomValue } from 'jotai';
import { Monitor, Moon, Sun } from 'lucide-react';
import { showConnectionIconsAtom } from '@/atoms/connections.ts';
import { workspacesAtom } from '@/atoms/workspaces.ts';
import { WorkspaceIcon } from '@/components/entities/workspace-icon.tsx';
import type { SettingsMenuSelectOption } from '@/components/settings/option-list.tsx';
import { SettingsMenuSelectRow } from '@/components/settings/settings-menu-select.tsx';
import { SettingsRow } from '@/components/settings/settings-row.tsx';
import { SettingsSegmentedControl } from '@/components/settings/settings-segmented-control.tsx';
import { useTheme } from '@/context/theme.tsx';
import { useChange, useLoaded, useSetting } from '@/hooks/use-setting.ts';
import { t } from '@/i18n/index.ts';
import { CardSection, NotLoaded, SwitchRow } from './page-parts.tsx';
import { ToolIconsSection } from './tool-icons-section.tsx';

/**
 * Read while the module loads, because the option lists below are constants built at that moment.
 */
const texts = t((all) => all.appearance);

const MODES = [
  { value: 'system', label: texts.system, icon: <Monitor /> },
  { value: 'light', label: texts.light, icon: <Sun /> },
  { value: 'dark', label: texts.dark, icon: <Moon /> },
] as const;

const FONTS = [
  { value: 'inter', label: 'Inter' },
  { value: 'system', label: 'System' },
] as const;

/**
 * The value `default` has two meanings. In the app-wide menu it is a theme of its own, and in a
 * workspace row it means that the workspace has no theme and follows the app.
 */
const DEFAULT_THEME = { value: 'default', label: texts.useDefault };

export function AppearanceSettingsPage() {
  const { appBridge } = window;
  const { mode, setMode, colorTheme, setColorTheme, font, setFont } = useTheme();
  const workspaces = useAtomValue(workspacesAtom);
  const [showsIcons, setShowsIcons] = useAtom(showConnectionIconsAtom);
  const richDescriptions = useSetting(appBridge.getRichToolDescriptions, appBridge.setRichToolDescriptions);
  const presets = useLoaded(loadPresetOptions);
  const themes = useLoaded(appBridge.getAllWorkspaceThemes);
  // The hooks above must run on every render, so this check comes after all of them. An empty
  // preset list or an empty theme map counts as loaded.
  const missing = [richDescriptions, presets, themes].find(({ value }) => value === undefined);
  if (missing) return <NotLoaded error={missing.error} />;

  const { value: presetOptions = [] } = presets;
  // Falls back to the raw id when the app's theme is not among the presets.
  const inherited = presetOptions.find(({ value }) => value === colorTheme)?.label ?? colorTheme;
  // Tells the person which theme a workspace would inherit. If the app uses a preset labelled
  // "Forest", the entry reads as the default label followed by "(Forest)". Only the label changes;
  // the value stays `default`, which WorkspaceThemeRow relies on.
  const followApp =
    colorTheme === DEFAULT_THEME.value
      ? DEFAULT_THEME
      : { ...DEFAULT_THEME, label: `${DEFAULT_THEME.label} (${inherited})` };

  return (
    <>
      <CardSection title={texts.defaultTheme}>
        <SettingsRow label={texts.mode}>
          <SettingsSegmentedControl aria-label={texts.mode} options={MODES} value={mode} onValueChange={setMode} />
        </SettingsRow>
        <SettingsMenuSelectRow
          label={texts.colorTheme}
          options={[DEFAULT_THEME, ...presetOptions]}
          value={colorTheme}
          onValueChange={setColorTheme}
        />
        <SettingsRow label={texts.font}>
          <SettingsSegmentedControl aria-label={texts.font} options={FONTS} value={font} onValueChange={setFont} />
        </SettingsRow>
      </CardSection>
      {workspaces.length > 0 && (
        <CardSection title={texts.workspaceThemes} description={texts.workspaceThemesDesc}>
          {workspaces.map((workspace) => (
            <WorkspaceThemeRow
              key={workspace.id}
              workspace={workspace}
              options={[followApp, ...presetOptions]}
              stored={themes.value?.[workspace.id]}
              reload={themes.reload}
            />
          ))}
        </CardSection>
      )}
      <CardSection title={texts.interface}>
        <SwitchRow
          label={texts.connectionIcons}
          description={texts.connectionIconsDesc}
          setting={{ value: showsIcons, set: (isOn: boolean) => setShowsIcons(isOn) }}
        />
        <SwitchRow
          label={texts.richToolDescriptions}
          description={texts.richToolDescriptionsDesc}
          setting={richDescriptions}
        />
      </CardSection>
      <ToolIconsSection />
    </>
  );
}

interface WorkspaceThemeRowProps {
  workspace: Workspace;
  options: SettingsMenuSelectOption[];
  /**
   * Missing when the workspace has no theme of its own.
   */
  stored?: string;
  reload: () => Promise<void>;
}

function WorkspaceThemeRow({ workspace, options, stored, reload }: WorkspaceThemeRowProps) {
  const { setWorkspaceColorTheme } = useTheme();
  // A missing or empty stored theme selects the "use default" entry. In the other direction, that
  // entry is written as `null`, not as the id `default`. The reload has to wait for the write,
  // since otherwise it could fetch the old map and bring back the previous theme.
  const theme = useChange(stored || DEFAULT_THEME.value, async (id) => {
    await setWorkspaceColorTheme(id === DEFAULT_THEME.value ? null : id, workspace.id);
    await reload();
  });
  const label = (
    <span className="flex items-center gap-2">
      <WorkspaceIcon workspace={workspace} />
      <span className="truncate">{workspace.name}</span>
    </span>
  );
  return (
    <SettingsMenuSelectRow
      label={label}
      name={workspace.name}
      options={options}
      value={theme.value}
      onValueChange={theme.set}
    />
  );
}

/**
 * Leaves out the preset with the id `default`, because the menus put their own entry for it first
 * and would otherwise list that value twice. A preset without a name, or with an empty one, is
 * labelled with its id.
 */
async function loadPresetOptions(): Promise<SettingsMenuSelectOption[]> {
  const presets = await window.appBridge.loadPresetThemes();
  return presets
    .filter(({ id }) => id !== DEFAULT_THEME.value)
    .map(({ id, theme }) => ({ value: id, label: theme.name || id }));
}
