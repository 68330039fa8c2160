export { getBashRejectionReason } from './judgement.ts';
export { formatBashRejectionMessage } from './messages.ts';
export { getPathHint } from './path-hint.ts';
export { isRunByPrograms } from './planted-code.ts';
export type { Shell } from './redirections.ts';
export type { BashRejectionReason } from './rejection.ts';
export { withSlashes } from './windows-paths.ts';
export { extractBashWriteTarget } from './write-target.ts';
