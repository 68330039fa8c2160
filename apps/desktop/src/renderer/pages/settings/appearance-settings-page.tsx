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
import { CardSection, NotLoaded, SwitchRow } from './page-parts.tsx';
import { ToolIconsSection } from './tool-icons-section.tsx';
import { useChange, useLoaded, useSetting } from './use-setting.ts';

const MODES = [
  { value: 'system', label: 'システム', icon: <Monitor /> },
  { value: 'light', label: 'ライト', icon: <Sun /> },
  { value: 'dark', label: 'ダーク', icon: <Moon /> },
] as const;

const FONTS = [
  { value: 'inter', label: 'Inter' },
  { value: 'system', label: 'System' },
] as const;

const DEFAULT_THEME = { value: 'default', label: 'デフォルトを使用' };

export function AppearanceSettingsPage() {
  const { appBridge } = window;
  const { mode, setMode, colorTheme, setColorTheme, font, setFont } = useTheme();
  const workspaces = useAtomValue(workspacesAtom);
  const [showsIcons, setShowsIcons] = useAtom(showConnectionIconsAtom);
  const richDescriptions = useSetting(appBridge.getRichToolDescriptions, appBridge.setRichToolDescriptions);
  const presets = useLoaded(loadPresetOptions);
  const themes = useLoaded(appBridge.getAllWorkspaceThemes);
  const missing = [richDescriptions, presets, themes].find(({ value }) => value === undefined);
  if (missing) return <NotLoaded error={missing.error} />;

  const { value: presetOptions = [] } = presets;
  const inherited = presetOptions.find(({ value }) => value === colorTheme)?.label ?? colorTheme;
  const followApp =
    colorTheme === DEFAULT_THEME.value
      ? DEFAULT_THEME
      : { ...DEFAULT_THEME, label: `${DEFAULT_THEME.label} (${inherited})` };

  return (
    <>
      <CardSection title="デフォルトテーマ">
        <SettingsRow label="モード">
          <SettingsSegmentedControl aria-label="モード" options={MODES} value={mode} onValueChange={setMode} />
        </SettingsRow>
        <SettingsMenuSelectRow
          label="カラーテーマ"
          options={[DEFAULT_THEME, ...presetOptions]}
          value={colorTheme}
          onValueChange={setColorTheme}
        />
        <SettingsRow label="フォント">
          <SettingsSegmentedControl aria-label="フォント" options={FONTS} value={font} onValueChange={setFont} />
        </SettingsRow>
      </CardSection>
      {workspaces.length > 0 && (
        <CardSection title="ワークスペース別テーマ" description="ワークスペースごとにテーマを上書きします">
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
      <CardSection title="インターフェース">
        <SwitchRow
          label="接続アイコン"
          description="セッション一覧とモデル選択にプロバイダのアイコンを表示します"
          setting={{ value: showsIcons, set: (isOn: boolean) => setShowsIcons(isOn) }}
        />
        <SwitchRow
          label="ツール説明を詳細表示"
          description="ツール呼び出しにアクション名と意図説明を表示します"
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
  stored?: string;
  reload: () => Promise<void>;
}

function WorkspaceThemeRow({ workspace, options, stored, reload }: WorkspaceThemeRowProps) {
  const { setWorkspaceColorTheme } = useTheme();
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

async function loadPresetOptions(): Promise<SettingsMenuSelectOption[]> {
  const presets = await window.appBridge.loadPresetThemes();
  return presets
    .filter(({ id }) => id !== DEFAULT_THEME.value)
    .map(({ id, theme }) => ({ value: id, label: theme.name || id }));
}
