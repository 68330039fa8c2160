import type { LoadedSource } from '@zorva-agent/core';
import { AlertCircle } from 'lucide-react';
import { Info_Section } from '@/components/info/info-section.tsx';
import { Info_Table } from '@/components/info/info-table.tsx';
import { handleOpenUrl, platformActions } from '@/hooks/useLinkInterceptor.ts';
import { EditAction } from '../edit-action.tsx';
import { DESCRIPTIONS, formatRelativeTime, getSourceUrl, isLocalServer } from './source-facts.ts';

export function SourceConnection({ source: { config, folderPath } }: { source: LoadedSource }) {
  const address = getSourceUrl(config);
  return (
    <Info_Section
      title="接続"
      description={
        isLocalServer(config) ? 'Local command that spawns this MCP server.' : DESCRIPTIONS[config.type].connection
      }
      actions={<EditAction editKey="source-config" location={folderPath} />}
    >
      <Info_Table footer={config.connectionError && <ConnectionError text={config.connectionError} />}>
        <Info_Table.Row label="種別" value={config.type.toUpperCase()} />
        {address && (
          <Info_Table.Row label="URL">
            <Info_Table.Link title={address} onClick={() => openAddress(address)}>
              {address}
            </Info_Table.Link>
          </Info_Table.Row>
        )}
        <Info_Table.Row label="最終テスト" value={formatRelativeTime(config.lastTestedAt)} />
      </Info_Table>
    </Info_Section>
  );
}

function ConnectionError({ text }: { text: string }) {
  return (
    <p className="flex gap-2 border-t border-border/60 bg-destructive/5 px-4 py-2.5 text-sm text-destructive-text">
      <AlertCircle className="h-lh w-4 shrink-0" />
      <span className="wrap-anywhere select-text">{text}</span>
    </p>
  );
}

function openAddress(address: string): void {
  if (/^https?:\/\//.test(address)) handleOpenUrl(address);
  else platformActions.onRevealInFinder(address);
}
