/*
 * Shows the settings of the active workspace: its name and icon, the default permission mode, the
 * modes that Shift+Tab cycles through, the default sources and some advanced options. Each section
 * reads and writes its own settings through `useWorkspaceSetting`, so there is no common save
 * step. A change shows at once and is stored in the background. The sections appear only after the
 * settings have been read, and they start afresh when another workspace becomes active.
 */
import { PERMISSION_MODE_ORDER, type PermissionMode, type Workspace } from '@zorva-agent/core';
import { getModeCycle, PERMISSION_MODE_CONFIG } from '@zorva-agent/shared/permissions/modes';
import { useAtomValue } from 'jotai';
import { useRef, useState } from 'react';
import { withMember } from '@/atoms/stored.ts';
import { sourcesAtom, workspaceData } from '@/atoms/workspace-data.ts';
import { activeWorkspaceAtom } from '@/atoms/workspaces.ts';
import { SourceAvatar } from '@/components/entities/source-avatar.tsx';
import { SettingsCard, SettingsCardNote } from '@/components/settings/settings-card.tsx';
import { SettingsMenuSelectRow } from '@/components/settings/settings-menu-select.tsx';
import { SettingsRow } from '@/components/settings/settings-row.tsx';
import { SettingsSection } from '@/components/settings/settings-section.tsx';
import { SettingsToggle } from '@/components/settings/settings-toggle.tsx';
import { Button } from '@/components/ui/button.tsx';
import { AnimatedCollapsibleContent } from '@/components/ui/collapsible.tsx';
import { PanelNote } from '@/components/ui/panel.tsx';
import { reportFailure } from '@/lib/failure.ts';
import { CardSection, NotLoaded, SwitchRow } from './page-parts.tsx';
import { useWorkspaceSetting, useWorkspaceSettings } from './use-workspace-settings.ts';
import { WorkspaceInfoSection } from './workspace-info-section.tsx';

const REFUSAL_MS = 2000;

/**
 * Follows `PERMISSION_MODE_ORDER`, as the toggles of the cycle do, so both lists show the modes in
 * the same order.
 */
const MODE_OPTIONS = PERMISSION_MODE_ORDER.map((value) => ({
  value,
  label: PERMISSION_MODE_CONFIG[value].shortName,
  description: PERMISSION_MODE_CONFIG[value].summary,
}));

type SectionProps = { workspaceId: string };

export function WorkspaceSettingsPage() {
  const workspace = useAtomValue(activeWorkspaceAtom);
  if (!workspace) return <PanelNote className="py-24">ワークスペースが選択されていません</PanelNote>;
  // The key mounts all sections anew for another workspace. Without it, an open rename dialog or a
  // choice still being saved would carry over to the wrong workspace.
  return <Sections key={workspace.id} workspace={workspace} />;
}

function Sections({ workspace }: { workspace: Workspace }) {
  const settings = useWorkspaceSettings(workspace.id);
  const mode = useWorkspaceSetting(workspace.id, 'permissionMode');
  // Past this point an undefined setting means that none is stored, not that it is still to be
  // read. The hooks stand above the return because React needs the same hooks in every render.
  if (!settings.value) return <NotLoaded error={settings.error} />;
  return (
    <>
      <WorkspaceInfoSection workspace={workspace} />
      <CardSection title="権限">
        <SettingsMenuSelectRow
          label="デフォルトモード"
          description="AI に許可する操作範囲"
          options={MODE_OPTIONS}
          value={mode.value ?? ''}
          onValueChange={mode.set}
        />
      </CardSection>
      <ModeCycleSection workspaceId={workspace.id} />
      <DefaultSourcesSection workspaceId={workspace.id} />
      <AdvancedSection workspaceId={workspace.id} />
    </>
  );
}

function ModeCycleSection({ workspaceId }: SectionProps) {
  const cycle = useWorkspaceSetting(workspaceId, 'cyclablePermissionModes');
  // Toggles start from this list and not from the stored value, which may be undefined. The first
  // change therefore saves a complete list.
  const modes = getModeCycle(cycle.value);
  const [isRefused, setRefused] = useState(false);
  // Kept in a ref because a new timer must survive renders but need not cause one.
  const refusalTimer = useRef<number>(undefined);

  function toggle(mode: PermissionMode, isOn: boolean) {
    const next = withMember(modes, mode, isOn);
    // Stops the countdown of an earlier refusal, which would otherwise hide a newer note too soon.
    clearTimeout(refusalTimer.current);
    // With two modes on, switching one off would leave one, so the note appears and nothing is
    // saved. The toggle stays on, because it shows `modes` and that has not changed. A toggle that
    // leaves two or more hides the note and saves the list.
    setRefused(next.length < 2);
    if (next.length < 2) refusalTimer.current = window.setTimeout(() => setRefused(false), REFUSAL_MS);
    else cycle.set(next);
  }

  return (
    <SettingsSection title="モード切り替え" description="Shift+Tab で巡回するモードを選択">
      <div>
        <SettingsCard>
          {PERMISSION_MODE_ORDER.map((mode) => (
            <SettingsToggle
              key={mode}
              label={PERMISSION_MODE_CONFIG[mode].displayName}
              description={PERMISSION_MODE_CONFIG[mode].description}
              checked={modes.includes(mode)}
              onCheckedChange={(isOn) => toggle(mode, isOn)}
            />
          ))}
        </SettingsCard>
        <AnimatedCollapsibleContent isOpen={isRefused}>
          <p role="alert" className="pt-2 pl-1 text-sm text-destructive-text">
            At least 2 modes required
          </p>
        </AnimatedCollapsibleContent>
      </div>
    </SettingsSection>
  );
}

/**
 * Lists the sources that new sessions use. Keeps a stored slug that matches no source, because the source's file may
 * only be incomplete while another program writes it.
 */
function DefaultSourcesSection({ workspaceId }: SectionProps) {
  const sources = useAtomValue(sourcesAtom);
  // Tells an empty list from one that is still loading, so the note about missing sources does not
  // show too early.
  const isLoaded = useAtomValue(workspaceData.sources.isLoadedAtom);
  // A toggle passes on this stored list with one slug changed. It does not build a new list from
  // the sources on screen, which would drop the slugs that match none of them.
  const { value: slugs = [], set } = useWorkspaceSetting(workspaceId, 'enabledSourceSlugs');
  return (
    <CardSection title="デフォルトソース" description="新規セッションで自動有効化するソース">
      {sources.map((source) => (
        <SettingsToggle
          key={source.config.slug}
          label={
            <span className="flex items-center gap-2">
              <span aria-hidden className="flex">
                <SourceAvatar source={source} size="xs" />
              </span>
              {source.config.name}
            </span>
          }
          description={source.config.tagline}
          checked={slugs.includes(source.config.slug)}
          onCheckedChange={(isOn) => set(withMember(slugs, source.config.slug, isOn))}
        />
      ))}
      {isLoaded && sources.length === 0 && (
        <SettingsCardNote>このワークスペースにはソースが設定されていません。</SettingsCardNote>
      )}
    </CardSection>
  );
}

function AdvancedSection({ workspaceId }: SectionProps) {
  const folder = useWorkspaceSetting(workspaceId, 'workingDirectory');
  const localServers = useWorkspaceSetting(workspaceId, 'localMcpEnabled');

  // If the dialog returns no folder, the stored one stays. The `catch` is for the dialog alone:
  // `folder.set` returns at once and reports a failed save itself.
  async function chooseFolder() {
    try {
      const chosen = await window.appBridge.openFolderDialog();
      if (chosen) folder.set(chosen);
    } catch (error) {
      reportFailure('フォルダを選択できませんでした', error);
    }
  }

  return (
    <CardSection title="詳細設定">
      <SettingsRow
        label="デフォルト作業ディレクトリ"
        description={folder.value || '未設定（セッションフォルダを使用）'}
      >
        {folder.value && (
          <Button variant="ghost" size="sm" onClick={() => folder.set(undefined)}>
            クリア
          </Button>
        )}
        <Button variant="outline" size="sm" onClick={() => void chooseFolder()}>
          変更...
        </Button>
      </SettingsRow>
      <SwitchRow label="ローカルMCPサーバー" description="stdio サブプロセスサーバーを有効化" setting={localServers} />
    </CardSection>
  );
}
