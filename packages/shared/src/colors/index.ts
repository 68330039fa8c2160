export { isValidCSSColor, isValidSystemColor, SYSTEM_COLOR_NAMES } from './formats.ts';
export { getDefaultStatusColor, resolveEntityColor } from './display.ts';
export { migrateColorValue, migrateLabelColors, migrateStatusColors } from './migration.ts';
