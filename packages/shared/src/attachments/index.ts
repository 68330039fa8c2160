export { getFileType, getMimeType, IMAGE_EXTENSIONS, OFFICE_EXTENSIONS, TEXT_EXTENSIONS } from './file-types.ts';
export {
  IMAGE_LIMITS,
  MAX_IMAGE_DIMENSION,
  MAX_IMAGE_SIZE,
  OPTIMAL_IMAGE_EDGE,
  validateImageForClaudeAPI,
  type ImageCheck,
} from './image-limits.ts';
export { MAX_FILE_SIZE } from './file-limit.ts';
export { MAX_TEXT_SIZE, readFileAttachment } from './read-attachment.ts';
export { formatPathsToRelative, formatToolInputPaths } from './relative-paths.ts';
