export { getDefaultLabelConfig, LABEL_CONFIG_FILE, type WorkspaceLabelConfig } from './config.ts';
export {
  buildLabelTree,
  collectAllIds,
  findLabelById,
  flattenLabels,
  getDescendantIds,
  getLabelDisplayName,
  isValidLabelIdFormat,
  type LabelTreeNode,
} from './tree.ts';
export {
  extractLabelId,
  formatDisplayValue,
  formatLabelEntry,
  parseLabelEntry,
  VALUE_SEPARATOR,
  type ParsedLabelEntry,
} from './values.ts';
