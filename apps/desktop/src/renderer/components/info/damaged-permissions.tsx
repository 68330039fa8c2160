import { AlertCircle } from 'lucide-react';
import { Info_Alert } from './info-alert.tsx';

/**
 * Shown for a permissions file that cannot be read. Without this message, the page would look as if the file had no
 * rules.
 */
export function DamagedPermissions({ error }: { error: string }) {
  return (
    <Info_Alert role="alert" variant="error" icon={<AlertCircle className="text-destructive" />}>
      <Info_Alert.Title>権限ファイルが壊れています</Info_Alert.Title>
      <Info_Alert.Description>修正するまで、このファイルの許可もブロックも適用されません。</Info_Alert.Description>
      <Info_Alert.Description className="mt-2 font-mono text-xs whitespace-pre-wrap select-text">
        {error}
      </Info_Alert.Description>
    </Info_Alert>
  );
}
