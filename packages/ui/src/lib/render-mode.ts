export type RenderMode = 'terminal' | 'minimal' | 'full';
