import { explainReason } from '@zorva-agent/core/utils';
import { useMemo } from 'react';
import { createResource, useResource } from '@/atoms/resource.ts';
import { type ToolRow, ToolsDataTable } from '@/components/info/tools-data-table.tsx';

interface Listing {
  tools: ToolRow[];
  /** Why the server has sent no tools. It may be down or need a sign-in, for example. */
  refusal?: string;
}

/**
 * Shows the tools that the source's server offers. Loads the list again when the permission rules change, because it
 * shows which tools are allowed.
 */
export function SourceTools({ slug }: { slug: string }) {
  const resource = useMemo(
    () =>
      createResource<Listing>({
        name: `the tools of ${slug}`,
        initial: { tools: [] },
        load: (workspaceId) => listTools(workspaceId, slug),
        subscribe: (reload) => window.appBridge.onDefaultPermissionsChanged(reload),
      }),
    [slug],
  );
  const { value, loading, error } = useResource(resource);
  return <ToolsDataTable data={value.tools} loading={loading} error={error ?? value.refusal} />;
}

async function listTools(workspaceId: string, slug: string): Promise<Listing> {
  const result = await window.appBridge.getMcpTools(workspaceId, slug);
  if (!result.success) {
    const { code, error = 'Failed to load tools' } = result;
    const needsSignIn = code === 'needs_auth';
    return {
      tools: [],
      refusal: needsSignIn ? 'Authenticate with this source to view available data' : explainReason(error),
    };
  }
  const tools = result.tools.map(({ name, description = '', allowed }): ToolRow => ({
    name,
    description,
    permission: allowed ? 'allowed' : 'requires-permission',
  }));
  return { tools };
}
