/*
 * Connects the shared agent for kept runtimes to Codex by passing the `codex` definition to its
 * constructor.
 */
import type { BackendConfig } from '../backend/types.ts';
import { KeptRuntimeAgent } from '../kept-runtime/kept-runtime-agent.ts';
import type { CodexAccess } from './access.ts';
import { codex } from './index.ts';

export class CodexAgent extends KeptRuntimeAgent<CodexAccess> {
  constructor(config: BackendConfig) {
    super(codex, config);
  }
}
