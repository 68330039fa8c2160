/*
 * Shows a connection status as a coloured dot, with a tooltip that names and explains it. The
 * status selects the colour and the texts from one table, and the size selects the diameter from
 * another. A connected dot also pulses, unless the user's system asks for reduced motion.
 */
import type { SourceConnectionStatus } from '@zorva-agent/core';
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { Tooltip, TooltipContent, TooltipTrigger } from '@zorva-agent/ui/ui/tooltip.tsx';

/**
 * The `Record` type demands an entry for each status, so the lookup below needs no fallback. The
 * class names are written out in full, because Tailwind finds classes by scanning the source text
 * and would miss a name put together at run time.
 */
const STATUS_CONFIG: Record<SourceConnectionStatus, { color: string; label: string; description: string }> = {
  connected: { color: 'bg-success', label: 'Connected', description: 'Source is connected and working' },
  needs_auth: {
    color: 'bg-info',
    label: 'Needs Authentication',
    description: 'Source requires authentication to connect',
  },
  failed: { color: 'bg-destructive', label: 'Connection Failed', description: 'Failed to connect to source' },
  untested: { color: 'bg-foreground/40', label: 'Not Tested', description: 'Connection has not been tested' },
  local_disabled: {
    color: 'bg-foreground/30',
    label: 'Disabled',
    description: 'Local MCP servers are disabled in Settings',
  },
};

/**
 * The type of the `size` prop comes from these keys, so a new size only has to be added here.
 */
const SIZES = { xs: 'size-[6px]', sm: 'size-[8px]', md: 'size-[10px]' };

interface SourceStatusIndicatorProps {
  status?: SourceConnectionStatus;
  /**
   * Used only with the status 'failed', where it follows the description: 'timeout' gives 'Failed
   * to connect to source: timeout'. With another status it is ignored.
   */
  errorMessage?: string;
  size?: keyof typeof SIZES;
  className?: string;
}

export function SourceStatusIndicator({
  status = 'untested',
  errorMessage,
  size = 'sm',
  className,
}: SourceStatusIndicatorProps) {
  const { color, label, description } = STATUS_CONFIG[status];
  // The dot contains no text, so its role and label tell screen readers the status. The pulse
  // fills the same area and comes first; the dot is `relative`, so it is painted above the pulse
  // and keeps its colour.
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <span role="img" aria-label={label} className={cn('relative inline-flex shrink-0', SIZES[size], className)}>
          {status === 'connected' && (
            <span className="absolute inset-0 rounded-full bg-success/60 [animation-duration:2s]! motion-safe:animate-ping" />
          )}
          <span className={cn('relative size-full rounded-full', color)} />
        </span>
      </TooltipTrigger>
      <TooltipContent side="top" className="flex max-w-[320px] flex-col gap-[2px]">
        <span className="font-medium">{label}</span>
        <span className="text-foreground/60">
          {status === 'failed' && errorMessage ? `${description}: ${errorMessage}` : description}
        </span>
      </TooltipContent>
    </Tooltip>
  );
}
