import type { AgentDefinition, HeartbeatConfig, PendingPrompt } from '@zorva-agent/core';
import { waitInSteps } from '../scheduler/index.ts';
import { createLogger } from '../utils/index.ts';
import { toAgentPrompt } from './scheduler-bridge.ts';
import { loadAgent, loadAllAgents } from './storage.ts';

const log = createLogger('agents');

type OnHeartbeat = (prompts: PendingPrompt[]) => unknown;

/** Runs the heartbeats of a workspace's agents: prompts that an agent gets at regular intervals. */
export class HeartbeatController {
  readonly #workspaceId: string;
  readonly #onHeartbeat: OnHeartbeat;
  readonly #timers = new Map<string, { intervalMinutes: number; cancel(): void }>();
  #isStarted = false;

  constructor(workspaceId: string, onHeartbeat: OnHeartbeat) {
    this.#workspaceId = workspaceId;
    this.#onHeartbeat = onHeartbeat;
  }

  get activeCount(): number {
    return this.#timers.size;
  }

  /** Starts the timers. The first heartbeat of each agent comes after one interval. */
  start(): void {
    this.#isStarted = true;
    this.reload();
  }

  stop(): void {
    this.#isStarted = false;
    for (const slug of this.#timers.keys()) this.#cancel(slug);
  }

  /** Reads the agents again. A heartbeat with an unchanged interval keeps its timer. */
  reload(): void {
    if (!this.#isStarted) return;
    const intervals = new Map(
      loadAllAgents(this.#workspaceId).map((agent) => [agent.slug, findHeartbeat(agent)?.intervalMinutes]),
    );
    for (const [slug, timer] of this.#timers) if (intervals.get(slug) !== timer.intervalMinutes) this.#cancel(slug);
    for (const [slug, minutes] of intervals)
      if (minutes && !this.#timers.has(slug)) this.#startAgentHeartbeat(slug, minutes);
  }

  #startAgentHeartbeat(slug: string, intervalMinutes: number): void {
    const cancel = waitInSteps(intervalMinutes * 60_000, () => {
      this.#startAgentHeartbeat(slug, intervalMinutes);
      this.#beat(slug).catch((error: unknown) => {
        log.error(`Failed to execute heartbeat for agent ${slug}:`, error);
      });
    });
    this.#timers.set(slug, { intervalMinutes, cancel });
  }

  #cancel(slug: string): void {
    this.#timers.get(slug)?.cancel();
    this.#timers.delete(slug);
  }

  async #beat(slug: string): Promise<void> {
    // Reads the agent again, because only a change of the interval restarts the timer.
    const agent = loadAgent(this.#workspaceId, slug);
    const heartbeat = agent && findHeartbeat(agent);
    if (!heartbeat || !isWithinActiveHours(heartbeat)) return;
    await this.#onHeartbeat([toAgentPrompt(agent, 'heartbeat', heartbeat.prompt)]);
  }
}

export function isWithinActiveHours({ activeHours }: Pick<HeartbeatConfig, 'activeHours'>): boolean {
  if (!activeHours) return true;
  const { start, end } = activeHours;
  const hour = new Date().getHours();
  return start <= end ? start <= hour && hour < end : hour >= start || hour < end;
}

/** Returns the agent's heartbeat, or null if it must not run. */
function findHeartbeat({ isActive, heartbeat }: AgentDefinition): HeartbeatConfig | null {
  return isActive && heartbeat?.enabled && heartbeat.intervalMinutes > 0 && heartbeat.prompt.trim() ? heartbeat : null;
}
