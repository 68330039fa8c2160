import { type Context, createContext, use } from 'react';

/**
 * Creates a context and the hook that reads it. If there is no provider, the hook throws an error with the message
 * `complaint`.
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
