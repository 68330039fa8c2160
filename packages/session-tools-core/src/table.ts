/*
 * Assembles the tool lists of a session from shared parts, once, when the module is loaded. Both
 * lists begin with the same tools and end with `callLlmTool`; the in-process list has its
 * additional tools in between.
 */
import { FEATURE_FLAGS } from '@zorva-agent/shared/feature-flags';
import type { Tool } from '@zorva-agent/shared/mcp';
import { agentMessage, updateGoalProgress } from './agent-tools.ts';
import { callLlmTool } from './call-llm.ts';
import type { InProcessContext, SessionToolContext } from './context.ts';
import { createSkillTool } from './create-skill.ts';
import { renderTemplate } from './render-template.ts';
import { sourceTools } from './sources/index.ts';
import { submitPlan } from './submit-plan.ts';
import { transformData } from './transform/transform-data.ts';
import { configValidate, mermaidValidate, skillValidate } from './validators.ts';

const FIRST: Tool<SessionToolContext>[] = [submitPlan, configValidate, skillValidate, mermaidValidate, ...sourceTools];

/**
 * These tools need the larger `InProcessContext`, so they stay out of `sessionTools`. A change of
 * the flag after loading does not alter the list.
 */
const IN_PROCESS_ONLY: Tool<InProcessContext>[] = [
  createSkillTool,
  agentMessage,
  updateGoalProgress,
  transformData,
  ...(FEATURE_FLAGS.sourceTemplates ? [renderTemplate] : []),
];

/** The tools that a session has on every runtime. */
export const sessionTools: Tool<SessionToolContext>[] = [...FIRST, callLlmTool];

export const inProcessTools: Tool<InProcessContext>[] = [...FIRST, ...IN_PROCESS_ONLY, callLlmTool];
