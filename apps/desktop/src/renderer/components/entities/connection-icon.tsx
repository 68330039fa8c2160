/*
 * Draws a square picture for a connection, inside a hint that can show its name and default model.
 * The logo lookup decides between an image and a letter tile, and both get the same size and extra
 * classes.
 */
import { getModelDisplayName } from '@zorva-agent/shared/config/models';
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { Hint } from '@zorva-agent/ui/ui/tooltip.tsx';
import { getProviderIcon } from '@/lib/provider-icons.ts';

interface ConnectionIconProps {
  connection: {
    name: string;
    providerType?: string;
    type?: string | null;
    baseUrl?: string | null;
    defaultModel?: string | null;
  };
  /** In pixels. */
  size?: number;
  className?: string;
  showTooltip?: boolean;
}

/** The logo of the service behind a connection, or the first letter of the connection's name. */
export function ConnectionIcon({ connection, size = 16, className, showTooltip }: ConnectionIconProps) {
  const { name, providerType, type, baseUrl, defaultModel } = connection;
  // An empty `providerType` counts as missing too, so the lookup falls back to `type` and then to
  // an empty string.
  const mark = getProviderIcon(providerType || type || '', baseUrl);
  // Destructuring a string takes its first code point, so a surrogate pair stays together. An
  // empty name gives "?".
  const [initial = '?'] = name;
  const box = { width: size, height: size };
  const picture = mark ? (
    <img src={mark} alt="" {...box} style={box} className={cn('shrink-0 rounded-[3px]', className)} />
  ) : (
    <span
      style={{ ...box, fontSize: Math.max(8, Math.round(size * 0.6)) }}
      className={cn(
        'inline-flex shrink-0 items-center justify-center rounded-[3px] bg-foreground/10 font-medium text-foreground/50',
        className,
      )}
    >
      {initial.toUpperCase()}
    </span>
  );
  const hint = (
    <>
      <div>{name}</div>
      {defaultModel && <div className="text-[10px] opacity-60">{getModelDisplayName(defaultModel)}</div>}
    </>
  );
  return (
    <Hint label={showTooltip && hint} side="bottom" className="text-center">
      {picture}
    </Hint>
  );
}
