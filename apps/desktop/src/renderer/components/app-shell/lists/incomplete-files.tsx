/*
 * Shows a notice with one button for each configuration file that has unreadable entries, and
 * nothing if there are none. The list comes from a workspace atom, so the notice disappears when
 * that list becomes empty.
 */
import { useAtomValue } from 'jotai';
import { AlertCircle } from 'lucide-react';
import { workspaceData } from '@/atoms/workspace-data.ts';
import { Info_Alert } from '@/components/info/info-alert.tsx';

/** Names the configuration files with something that the lists cannot show. A click shows the file in its folder. */
export function IncompleteFiles() {
  const files = useAtomValue(workspaceData.incompleteFiles.valueAtom);
  if (files.length === 0) return null;
  // The path is both the key and the argument for the folder view, so two files with the same name
  // stay distinct.
  return (
    <Info_Alert role="status" inline icon={<AlertCircle />} className="mx-2 mb-2 max-h-1/3 overflow-y-auto">
      <Info_Alert.Title>読み取れない項目があります</Info_Alert.Title>
      <Info_Alert.Description>表示も使用もされません。ファイルの書き方を確認してください。</Info_Alert.Description>
      {files.map(({ path, name }) => (
        <button
          key={path}
          type="button"
          className="focus-ring mt-1 block rounded text-left text-xs wrap-anywhere underline underline-offset-2"
          onClick={() => window.appBridge.showInFolder(path)}
        >
          {name}
        </button>
      ))}
    </Info_Alert>
  );
}
