import type { ViewConfig } from '@zorva-agent/core';
import { reasonOf } from '@zorva-agent/core/utils';
import { extractLabelId } from '../labels/index.ts';
import { buildViewContext, type ViewEvaluationContext } from './context.ts';
import { compileExpression } from './expression.ts';

export interface CompiledView {
  config: ViewConfig;
  evaluate: (context: ViewEvaluationContext) => unknown;
}

const HOUR = 3_600_000;

const FUNCTIONS: Record<string, (...values: unknown[]) => unknown> = {
  daysSince: (time) => elapsedSince(time) / (24 * HOUR),
  hoursSince: (time) => elapsedSince(time) / HOUR,
  contains: (whole, part) =>
    Array.isArray(whole)
      ? whole.some((entry) => entry === part || (typeof entry === 'string' && extractLabelId(entry) === part))
      : typeof whole === 'string' && typeof part === 'string' && whole.includes(part),
  length: (value) => (Array.isArray(value) || typeof value === 'string' ? value.length : 0),
  startsWith: (text, start) => typeof text === 'string' && typeof start === 'string' && text.startsWith(start),
  lower: (text) => (typeof text === 'string' ? text.toLowerCase() : ''),
};

const VOCABULARY = { sample: buildViewContext({}), functions: FUNCTIONS };

/** Returns the error in an expression, or null if it is valid. */
export function findExpressionFault(expression: string): string | null {
  try {
    compileExpression(expression, VOCABULARY);
    return null;
  } catch (error) {
    return reasonOf(error);
  }
}

/**
 * Compiles the expressions of the views. Leaves out a view with an invalid expression, so that it matches no session.
 */
export function compileAllViews(
  views: readonly ViewConfig[],
  onBroken?: (view: ViewConfig, error: unknown) => void,
): CompiledView[] {
  return views.flatMap((config) => {
    try {
      return { config, evaluate: compileExpression(config.expression, VOCABULARY) };
    } catch (error) {
      onBroken?.(config, error);
      return [];
    }
  });
}

/** Returns the views that a session belongs to, in the order of `views`. */
export function evaluateViews(context: ViewEvaluationContext, views: readonly CompiledView[]): ViewConfig[] {
  return views.filter((view) => matches(view, context)).map(({ config }) => config);
}

function matches(view: CompiledView, context: ViewEvaluationContext): boolean {
  try {
    return Boolean(view.evaluate(context));
  } catch {
    // The expression has used a value of the wrong type, such as a text in a calculation. So this view does not match
    // the session. Other views are not affected.
    return false;
  }
}

function elapsedSince(time: unknown): number {
  return typeof time === 'number' && time ? Math.max(0, Date.now() - time) : 0;
}
