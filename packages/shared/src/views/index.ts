export { buildViewContext, type ViewEvaluationContext, type ViewSession } from './context.ts';
export { compileAllViews, evaluateViews, findExpressionFault, type CompiledView } from './evaluate.ts';
