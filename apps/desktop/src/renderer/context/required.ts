import { type Context, createContext, use } from 'react';

/**
 * Creates a context and the hook that reads it. Without a provider, the hook throws an error with the text `complaint`.
 */
export function createRequiredContext<Value>(complaint: string): [Context<Value | null>, () => Value] {
  const context = createContext<Value | null>(null);
  function useValue(): Value {
    const value = use(context);
    if (!value) throw new Error(complaint);
    return value;
  }
  return [context, useValue];
}
