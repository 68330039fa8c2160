export { ensureToolIcons, getToolIconsDir } from './folder.ts';
export { validateToolIcons, validateToolIconsContent } from './validation.ts';
