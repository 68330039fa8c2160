export { CONFIG_DIR } from '../directories/index.ts';
