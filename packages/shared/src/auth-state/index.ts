export * from './auth-state.ts';
export * from './connection-tokens.ts';
