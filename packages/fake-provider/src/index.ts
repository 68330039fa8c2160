export { type FakeProvider, type RecordedRequest, startFakeProvider } from './provider.ts';
export type { Rule, Step, ToolCall, Turn } from './rules.ts';
