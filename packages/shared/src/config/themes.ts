import { existsSync, mkdirSync, readdirSync, readFileSync, realpathSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import type { PresetTheme, ThemeFile, ThemeOverrides } from '@zorva-agent/core';
import { pathStartsWith } from '@zorva-agent/core/utils';
import { getMimeType } from '../attachments/index.ts';
import { addMissingAssets } from '../directories/bundled-files.ts';
import { CONFIG_DIR, getBundledAssetsDir } from '../directories/index.ts';
import {
  atomicWriteFileSync,
  createLogger,
  keepDamagedFile,
  readJsonFileSync,
  writeJsonFileSync,
} from '../utils/index.ts';
import { ensureConfigDir } from './config-dir.ts';
import { isValidThemeFile, themeFileSchema } from './theme-files.ts';

const log = createLogger('config');
const getAppThemePath = () => join(CONFIG_DIR, 'theme.json');

/** The folder of the preset themes, both the built-in ones and those that the user adds. */
export function getAppThemesDir(): string {
  return join(CONFIG_DIR, 'themes');
}

/** Returns the user's changes to the chosen theme, or null if there are none. */
export function loadAppTheme(): ThemeOverrides | null {
  return readTheme(getAppThemePath());
}

export function saveAppTheme(theme: ThemeOverrides): void {
  ensureConfigDir();
  writeJsonFileSync(getAppThemePath(), theme);
}

/** Returns the default theme first, then the others sorted by name. */
export function loadPresetThemes(): PresetTheme[] {
  ensurePresetThemes();
  const sortKey = ({ id, theme }: PresetTheme) => theme.name || id;
  return listThemeFiles(getAppThemesDir())
    .flatMap((name) => loadPresetTheme(basename(name, '.json')) ?? [])
    .toSorted((a, b) => (a.id === 'default' ? -1 : b.id === 'default' ? 1 : sortKey(a).localeCompare(sortKey(b))));
}

export function loadPresetTheme(themeId: string): PresetTheme | null {
  if (!isThemeId(themeId)) return null;
  const path = join(getAppThemesDir(), `${themeId}.json`);
  const theme = readTheme(path);
  return theme && { id: themeId, path, theme: resolveThemeBackgroundImage(theme, path) };
}

let isSeeded = false;

/** Installs the built-in themes that are missing or damaged. Only the first call in a process has an effect. */
export function ensurePresetThemes(): void {
  if (isSeeded) return;
  isSeeded = true;
  const bundled = getBundledAssetsDir('themes');
  try {
    for (const name of bundled ? listThemeFiles(bundled) : []) {
      keepDamagedFile(join(getAppThemesDir(), name), (file) => {
        if (!isValidThemeFile(file)) throw new Error('Not a theme');
      });
    }
    addMissingAssets('themes', getAppThemesDir());
  } catch (error) {
    log.debug('Could not install the built-in themes:', error);
  }
}

/**
 * Restores the original version of a built-in theme. Returns false if there is no such theme, or if it cannot be
 * written.
 */
export function resetPresetTheme(themeId: string): boolean {
  const bundled = getBundledAssetsDir('themes');
  if (!bundled || !isThemeId(themeId)) return false;
  const name = `${themeId}.json`;
  try {
    mkdirSync(getAppThemesDir(), { recursive: true });
    atomicWriteFileSync(join(getAppThemesDir(), name), readFileSync(join(bundled, name)));
    return true;
  } catch (error) {
    log.debug(`Could not reset ${themeId}:`, error);
    return false;
  }
}

/**
 * Embeds the theme's background image as a data URL, because a page cannot read files. Does not change a web address.
 * The image must be inside the theme's folder, and a symbolic link must not lead out of it. Otherwise a theme from
 * somebody else could show any file of the disk to a page.
 */
export function resolveThemeBackgroundImage(theme: ThemeFile, themePath: string): ThemeFile {
  const { backgroundImage } = theme;
  if (!backgroundImage || /^[a-z][a-z\d+.-]*:/i.test(backgroundImage)) return theme;
  const folder = dirname(themePath);
  const file = resolve(folder, backgroundImage);
  if (!existsSync(file)) {
    log.warn(`Theme background image not found: ${file}`);
    return theme;
  }
  try {
    if (!pathStartsWith(realpathSync(file), realpathSync(folder))) throw new Error("Outside the theme's folder");
    return { ...theme, backgroundImage: `data:${getMimeType(file)};base64,${readFileSync(file, 'base64')}` };
  } catch (error) {
    log.error(`Failed to read theme background image: ${file}`, error);
    return theme;
  }
}

/** Returns null if the file is missing or damaged. */
function readTheme(path: string): ThemeFile | null {
  try {
    return themeFileSchema.parse(readJsonFileSync(path));
  } catch {
    return null;
  }
}

export function listThemeFiles(folder: string): string[] {
  try {
    return readdirSync(folder).filter((name) => name.endsWith('.json'));
  } catch {
    // The folder cannot be read, so there are no themes. The windows then use their own colours.
    return [];
  }
}

function isThemeId(id: string): boolean {
  return /^[\w-]{1,64}$/.test(id);
}
