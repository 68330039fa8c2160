/*
 * Shows one source: its connection, its tools if it is an MCP server, its permissions and its
 * guide. The source comes from the workspace's list by slug, and its permissions are loaded
 * separately. The page waits for both and then passes them to the details. A local server gets a
 * warning when local servers are switched off, and that switch also decides when the list of tools
 * is loaded again.
 */
import type { LoadedSource } from '@zorva-agent/core';
import { useAtomValue } from 'jotai';
import { AlertCircle } from 'lucide-react';
import { localMcpEnabledAtom, workspaceData } from '@/atoms/workspace-data.ts';
import { SourceAvatar } from '@/components/entities/source-avatar.tsx';
import { SourceMenu } from '@/components/entities/source-menu.tsx';
import { Info_Alert } from '@/components/info/info-alert.tsx';
import { Info_Markdown } from '@/components/info/info-markdown.tsx';
import { Info_Page } from '@/components/info/info-page.tsx';
import { Info_Section } from '@/components/info/info-section.tsx';
import { EditAction } from './edit-action.tsx';
import { SourceConnection } from './info/source-connection.tsx';
import { isLocalServer } from './info/source-facts.ts';
import { SourcePermissions, useSourcePermissions } from './info/source-permissions.tsx';
import { SourceTools } from './info/source-tools.tsx';
import { useListed } from './info/use-listed.ts';

export function SourceInfoPage({ sourceSlug }: { sourceSlug: string }) {
  const listed = useListed(workspaceData.sources, ({ config }) => config.slug === sourceSlug, 'Source not found');
  // Takes the slug and not the source, because the hook has to run in every render, even before
  // the source is found.
  const permissions = useSourcePermissions(sourceSlug);
  const source = listed.entry;
  const title = source?.config.name ?? sourceSlug;
  const texts = { deleted: `Deleted source: ${title}`, failed: 'Failed to delete source' };
  // Only a failure to find the source becomes the error of the page. A failure to load the
  // permissions goes to their own section, and the rest stays readable.
  return (
    <Info_Page key={source?.folderPath} loading={listed.loading || permissions.loading} error={listed.error}>
      <Info_Page.Header title={title} titleMenu={source && <SourceMenu source={source} texts={texts} />} />
      {source && <SourceDetails source={source} permissions={permissions} />}
    </Info_Page>
  );
}

interface SourceDetailsProps {
  source: LoadedSource;
  permissions: ReturnType<typeof useSourcePermissions>;
}

function SourceDetails({ source, permissions }: SourceDetailsProps) {
  const { config, folderPath, guide } = source;
  // The atom is read first on purpose. On the right of `&&`, the hook would be skipped for sources
  // that are not local, and React needs the same hooks in every render.
  const isSwitchedOff = !useAtomValue(localMcpEnabledAtom) && isLocalServer(config);
  // A text that changes when the list of tools may have changed. The list is loaded again only then, because loading it
  // may start a program.
  const toolsKey = JSON.stringify([source.configModifiedAt, permissions, isSwitchedOff]);
  // `toolsKey` is the React key of `SourceTools`: a different text discards the list and mounts a
  // new one, while an equal text leaves it alone. `configModifiedAt` is part of it, so an edited
  // configuration also counts as a change.
  return (
    <Info_Page.Content>
      <Info_Page.Hero avatar={<SourceAvatar source={source} fluid />} title={config.name} tagline={config.tagline} />
      {isSwitchedOff && (
        <Info_Alert icon={<AlertCircle />}>
          <Info_Alert.Title>ソースは無効です</Info_Alert.Title>
          <Info_Alert.Description>
            設定 &gt; 詳細設定 でローカルMCPサーバーが無効になっています。 このソースを使うには有効化してください。
          </Info_Alert.Description>
        </Info_Alert>
      )}
      <SourceConnection source={source} />
      {config.type === 'mcp' && (
        <Info_Section
          title="ツール"
          description="このサーバーが提供する操作一覧です。"
          actions={<EditAction editKey="source-tool-permissions" location={folderPath} />}
        >
          <SourceTools key={toolsKey} slug={config.slug} />
        </Info_Section>
      )}
      <SourcePermissions source={source} file={permissions.value} error={permissions.error} />
      {guide?.raw && (
        <Info_Section
          title="ドキュメント"
          description="エージェント向けの前提情報とガイドラインです。"
          actions={<EditAction editKey="source-guide" location={folderPath} />}
        >
          <Info_Markdown folder={folderPath} maxHeight={540} fullscreen>
            {guide.raw}
          </Info_Markdown>
        </Info_Section>
      )}
    </Info_Page.Content>
  );
}
