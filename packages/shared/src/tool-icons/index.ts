export { loadToolIconConfig, resolveToolIcon, type ToolIconConfig } from './cli-icon-resolver.ts';
export { extractCommandName, extractCommandNames, splitCommands } from './command-names.ts';
export { ensureToolIcons, getToolIconsDir } from './folder.ts';
export { encodeIconToDataUrl, getEmojiIcon } from './icon-encoder.ts';
export { validateToolIcons, validateToolIconsContent } from './validation.ts';
