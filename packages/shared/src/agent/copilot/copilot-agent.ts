/*
 * Passes the imported `copilot` object and the caller's config to `KeptRuntimeAgent`, and adds no
 * behaviour itself.
 */
import type { BackendConfig } from '../backend/types.ts';
import { KeptRuntimeAgent } from '../kept-runtime/kept-runtime-agent.ts';
import { copilot } from './index.ts';

export class CopilotAgent extends KeptRuntimeAgent<string> {
  constructor(config: BackendConfig) {
    super(copilot, config);
  }
}
