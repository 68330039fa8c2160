import { type Context, createContext, use } from 'react';

/** A context without a default, and the hook that reads it. Outside a provider the hook fails with `complaint`. */
export function createRequiredContext<Value>(complaint: string): [Context<Value | null>, () => Value] {
  const context = createContext<Value | null>(null);
  function useValue(): Value {
    const value = use(context);
    if (!value) throw new Error(complaint);
    return value;
  }
  return [context, useValue];
}
