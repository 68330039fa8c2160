export { buildViewContext, type ViewEvaluationContext, type ViewSession } from './context.ts';
export { compileAllViews, evaluateViews, type CompiledView } from './evaluate.ts';
