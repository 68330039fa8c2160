/*
 * Warns that the conversation is close to a compaction, and starts one on a click by submitting
 * `/compact` as a message. `contextWarning` decides whether there is anything to show.
 */
import { Hint } from '@zorva-agent/ui/ui/tooltip.tsx';
import type { FreeFormInputProps } from '../composer-props.ts';
import { contextWarning } from './context-usage.ts';
import { useEffectiveConnection } from './use-effective-connection.ts';

export function ContextUsageBadge(props: FreeFormInputProps) {
  const { contextStatus = {}, currentModel = '', currentConnection, isProcessing, onSubmit } = props;
  const { connection } = useEffectiveConnection(currentConnection);
  // The number measures the way to the compaction, not the share of the window. With a window of
  // 200,000 tokens the limit is 155,000, so 139,500 tokens give 90.
  const percent = contextWarning(contextStatus, currentModel, connection?.providerType);
  if (percent === null) return null;
  const hint = `${percent}% context used — ${isProcessing ? 'wait for current operation' : 'click to compact'}`;
  // `aria-disabled` keeps the button focusable while the agent works, but does not block clicks,
  // so the handler checks `isProcessing` itself.
  return (
    <Hint label={hint} side="top">
      <button
        type="button"
        aria-label={hint}
        aria-disabled={isProcessing}
        onClick={() => !isProcessing && void onSubmit('/compact', [])}
        className="focus-ring h-[24px] rounded-md bg-info/10 px-2 text-[12px] font-medium text-info-text shadow-tinted transition-colors select-none [--shadow-color:var(--info-rgb)] not-aria-disabled:hover:bg-info/20 aria-disabled:opacity-50"
      >
        {percent}%
      </button>
    </Hint>
  );
}
