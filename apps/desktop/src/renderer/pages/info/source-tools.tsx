import { useMemo } from 'react';
import { workspaceResource } from '@/atoms/workspace-resource.ts';
import { type ToolRow, ToolsDataTable } from '@/components/info/tools-data-table.tsx';
import { useResource } from './use-listed.ts';

/** Asks the server when it appears, and when the rules of the workspace or the application change. */
export function SourceTools({ slug }: { slug: string }) {
  const resource = useMemo(
    () =>
      workspaceResource<ToolRow[]>({
        name: `the tools of ${slug}`,
        initial: [],
        load: (workspaceId) => listTools(workspaceId, slug),
        subscribe: (reload) => window.appBridge.onDefaultPermissionsChanged(reload),
      }),
    [slug],
  );
  const { value, ...state } = useResource(resource);
  return <ToolsDataTable data={value} {...state} />;
}

async function listTools(workspaceId: string, slug: string): Promise<ToolRow[]> {
  const result = await window.appBridge.getMcpTools(workspaceId, slug);
  if (!result.success) throw new Error(result.error || 'Failed to load tools');
  return result.tools.map(({ name, description = '', allowed }) => ({
    name,
    description,
    permission: allowed ? 'allowed' : 'requires-permission',
  }));
}
