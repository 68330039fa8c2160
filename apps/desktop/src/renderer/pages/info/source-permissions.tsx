import type { LoadedSource, PermissionsConfigFile } from '@zorva-agent/core';
import { useMemo } from 'react';
import { createResource, useResource } from '@/atoms/resource.ts';
import { DamagedPermissions } from '@/components/info/damaged-permissions.tsx';
import { Info_Section } from '@/components/info/info-section.tsx';
import { buildPermissionRows, type PermissionList } from '@/components/info/permission-rows.ts';
import { PermissionsDataTable } from '@/components/info/permissions-data-table.tsx';
import { EditAction } from '../edit-action.tsx';
import { DESCRIPTIONS } from './source-facts.ts';

const MCP_LISTS: PermissionList[] = ['blockedTools', 'allowedMcpPatterns'];
const OTHER_LISTS: PermissionList[] = ['blockedTools', 'allowedBashPatterns', 'allowedApiEndpoints'];

/** Returns the content of the source's own permissions file. Reads the file again when a source changes. */
export function useSourcePermissions(slug: string) {
  const resource = useMemo(
    () =>
      createResource<PermissionsConfigFile | null>({
        name: `the permissions of ${slug}`,
        initial: null,
        load: (workspaceId) => window.appBridge.getSourcePermissionsConfig(workspaceId, slug),
        subscribe: (reload) => window.appBridge.onSourcesChanged(reload),
      }),
    [slug],
  );
  return useResource(resource);
}

interface SourcePermissionsProps {
  source: LoadedSource;
  file: PermissionsConfigFile | null;
  error?: string;
}

export function SourcePermissions({ source: { config, folderPath }, file, error }: SourcePermissionsProps) {
  const isMcp = config.type === 'mcp';
  const rows = useMemo(() => buildPermissionRows(file, { lists: isMcp ? MCP_LISTS : OTHER_LISTS }), [file, isMcp]);
  if (!error && rows.length === 0) return null;
  return (
    <Info_Section
      title="権限"
      description={DESCRIPTIONS[config.type].permissions}
      actions={<EditAction editKey="source-permissions" location={folderPath} />}
    >
      {error ? (
        <DamagedPermissions error={error} />
      ) : (
        <PermissionsDataTable data={rows} hideTypeColumn={isMcp} fullscreen />
      )}
    </Info_Section>
  );
}
