export { CONFIG_DIR } from './paths.ts';
