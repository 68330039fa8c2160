/*
 * Applies the app's style to the Radix tabs. The root holds the selected value, and a trigger
 * shows the content that has the same `value`.
 */
import { Tabs as Primitive } from 'radix-ui';
import { styled } from './styled.tsx';

export const Tabs = Primitive.Root;
export const TabsList = styled(
  Primitive.List,
  'tabs-list',
  'inline-flex h-9 items-center rounded-lg bg-muted p-1 text-muted-foreground',
);
/**
 * Radix sets `data-state` to `active` on the selected trigger only.
 */
export const TabsTrigger = styled(Primitive.Trigger, 'tabs-trigger', [
  'focus-ring inline-flex h-full items-center justify-center rounded-md px-3 text-sm font-medium whitespace-nowrap transition-colors',
  'disabled:pointer-events-none disabled:opacity-50',
  'data-[state=active]:bg-background data-[state=active]:text-foreground data-[state=active]:shadow-minimal',
]);
export const TabsContent = styled(Primitive.Content, 'tabs-content', 'focus-ring mt-2');
