/*
 * Provides wrappers that turn an overlay component into a playground demo, either boxed in the
 * page or opened by a button, plus a sample overlay with a table of tool permissions. The wrappers
 * supply isOpen and onClose, so the resulting component asks just for the overlay's own
 * properties.
 */
import { DataTableOverlay } from '@zorva-agent/ui/overlay/data-table-overlay.tsx';
import type { OverlayProps } from '@zorva-agent/ui/overlay/preview-overlay.tsx';
import { type ComponentType, useState } from 'react';
import { Button } from '@/components/ui/button.tsx';
import { SimpleTable, StatusBadge } from '../action-cards/kit.tsx';
import { logs } from '../log.ts';
import { toolPermissions } from '../samples/tables.ts';

/**
 * The const assertion keeps the colours as literal types rather than string. A permission without
 * an entry here fails type checking at the lookup below.
 */
const PERMISSION_COLORS = { allowed: 'success', ask: 'info', blocked: 'destructive' } as const;

/** Returns a component that shows the overlay inside a box, always open. */
export function embedded<Props>(Overlay: ComponentType<Props & OverlayProps>): ComponentType<Props> {
  // The fixed properties follow the spread, so a caller can't close the overlay; a close request
  // is only logged.
  return (props) => (
    <div className="h-[500px] w-full">
      <Overlay {...props} embedded isOpen onClose={logs('Close overlay')} />
    </div>
  );
}

/**
 * Returns a component that shows the overlay over the whole page. After the overlay is closed, a button with the text
 * `label` opens it again.
 */
export function openedBy<Props>(label: string, Overlay: ComponentType<Props & OverlayProps>): ComponentType<Props> {
  // Each call creates a new component type. Call it outside rendering: a new type on each render
  // would make React remount the overlay and reset isOpen to true.
  return function Opener(props) {
    const [isOpen, setOpen] = useState(true);
    return (
      <div className="p-8">
        <Button onClick={() => setOpen(true)}>{label}</Button>
        <Overlay {...props} isOpen={isOpen} onClose={() => setOpen(false)} />
      </div>
    );
  };
}

/**
 * Turns each sample tuple into three cells in the order of the headers. The cells need keys
 * because they are array elements.
 */
export function PermissionsOverlay(props: OverlayProps & { title: string; subtitle?: string }) {
  const rows = toolPermissions.map(([tool, permission, description]) => [
    <code key="tool" className="font-mono text-xs">
      {tool}
    </code>,
    <StatusBadge key="permission" label={permission} color={PERMISSION_COLORS[permission]} />,
    <span key="description" className="text-muted-foreground">
      {description}
    </span>,
  ]);
  return (
    <DataTableOverlay {...props}>
      <SimpleTable headers={['Tool', 'Permission', 'Description']} rows={rows} className="rounded-none border-0" />
    </DataTableOverlay>
  );
}
