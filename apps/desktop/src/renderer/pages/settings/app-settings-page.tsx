/*
 * Shows the app-wide switches for notifications and for keeping the screen awake, followed by the
 * version and update controls. The switches go through settings read and written over
 * `window.appBridge`, and the page shows a spinner or an error until both values are there. The
 * update state comes from a separate hook inside the version section, so it does not hold up the
 * switches.
 */
import { Spinner } from '@zorva-agent/ui/ui/spinner.tsx';
import { useTransition } from 'react';
import { SettingsRow } from '@/components/settings/settings-row.tsx';
import { Button } from '@/components/ui/button.tsx';
import { useSetting } from '@/hooks/use-setting.ts';
import { useUpdateChecker } from '@/hooks/use-update-checker.ts';
import { CardSection, NotLoaded, SwitchRow } from './page-parts.tsx';

export function AppSettingsPage() {
  const { appBridge } = window;
  const notifications = useSetting(appBridge.getNotificationsEnabled, appBridge.setNotificationsEnabled);
  const keepAwake = useSetting(appBridge.getKeepAwakeWhileRunning, appBridge.setKeepAwakeWhileRunning);
  // Compares with `undefined` because `false` is a valid loaded value. If both are missing, only
  // the error of the first one is shown.
  const missing = [notifications, keepAwake].find(({ value }) => value === undefined);
  if (missing) return <NotLoaded error={missing.error} />;
  return (
    <>
      <CardSection title="通知">
        <SwitchRow
          label="デスクトップ通知"
          description="AIがチャットでの作業を完了したときに通知を受け取ります。"
          setting={notifications}
        />
      </CardSection>
      <CardSection title="電源">
        <SwitchRow
          label="画面をオンのままにする"
          description="セッション実行中にスクリーンがオフになるのを防ぎます。"
          setting={keepAwake}
        />
      </CardSection>
      <VersionSection />
    </>
  );
}

function VersionSection() {
  const { updateInfo, isDownloading, isReadyToInstall, downloadProgress, checkForUpdates, installUpdate } =
    useUpdateChecker();
  // While the check is pending, `isChecking` disables the button, so that a second click cannot
  // start another check.
  const [isChecking, startCheck] = useTransition();
  // Undefined until update information arrives. The download and install texts both require it, so
  // they cannot read "vundefined".
  const latest = updateInfo?.latestVersion;
  return (
    <CardSection title="バージョン情報">
      <SettingsRow label="バージョン">
        <span className="text-sm text-muted-foreground">{updateInfo?.currentVersion ?? '読み込み中...'}</span>
        {isDownloading && latest && (
          <span className="flex items-center gap-1.5 text-xs text-muted-foreground tabular-nums">
            <Spinner />
            {`v${latest} をダウンロード中 (${downloadProgress}%)`}
          </span>
        )}
      </SettingsRow>
      <SettingsRow label="アップデートを確認">
        <Button variant="outline" size="sm" disabled={isChecking} onClick={() => startCheck(checkForUpdates)}>
          {isChecking && <Spinner />}
          {isChecking ? '確認中...' : '今すぐ確認'}
        </Button>
      </SettingsRow>
      {isReadyToInstall && latest && (
        <SettingsRow label="アップデート準備完了">
          <Button size="sm" onClick={() => void installUpdate()}>
            {`再起動して v${latest} にアップデート`}
          </Button>
        </SettingsRow>
      )}
    </CardSection>
  );
}
