export { ClaudeAgent } from './claude-agent.ts';
