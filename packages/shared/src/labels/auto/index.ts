export { evaluateAutoLabels } from './evaluator.ts';
