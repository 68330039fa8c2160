export * from './claude-agent.ts';
