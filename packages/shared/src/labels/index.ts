export { getDefaultLabelConfig, LABEL_CONFIG_FILE, type WorkspaceLabelConfig } from './config.ts';
export { hasLabel, removeLabelAt, setLabelValueAt, toggleLabel } from './entries.ts';
export {
  buildLabelTree,
  collectAllIds,
  collectAutoLabelRules,
  findLabelById,
  flattenLabels,
  getDescendantIds,
  getLabelDisplayName,
  isValidLabelIdFormat,
  type AutoRuleRow,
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
