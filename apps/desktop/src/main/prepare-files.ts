import { explainFailure } from '@zorva-agent/core/utils';
import { ensureConfigDir, ensurePresetThemes, ensureUsableConfig } from '@zorva-agent/shared/config';
import { setBundledAssetsRoot } from '@zorva-agent/shared/directories';
import { ensureDefaultPermissions } from '@zorva-agent/shared/permissions';
import { initializeReleaseNotes } from '@zorva-agent/shared/release-notes';
import { createLogger } from '@zorva-agent/shared/utils';
import type { MessageBox } from '@zorva-agent/shell';

const log = createLogger('main');

/**
 * Copies the files that come with the application to the folders where the user and the agents look for them. Creates a
 * configuration and a workspace if there is none. Returns a message for the user if there was a problem.
 */
export function prepareFiles(programFolder: string): MessageBox | null {
  setBundledAssetsRoot(programFolder);
  try {
    ensureConfigDir();
    initializeReleaseNotes();
    ensureDefaultPermissions();
    ensurePresetThemes();
    const keptFile = ensureUsableConfig();
    return keptFile === null
      ? null
      : notice(
          '設定ファイルが壊れていたため、新しく作り直しました。',
          `元のファイルはここに残してあります。\n${keptFile}`,
        );
  } catch (error) {
    log.error('Failed to prepare the configuration:', error);
    return notice(
      '設定ファイルを読み書きできません。',
      `原因を取り除いてから、もう一度起動してください。\n${explainFailure(error)}`,
    );
  }
}

function notice(message: string, detail: string): MessageBox {
  return { message, detail, buttons: ['OK'] };
}
