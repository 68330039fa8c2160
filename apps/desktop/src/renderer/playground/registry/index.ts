import { actionCardsComponents } from './action-cards.tsx';
import { chatComponents } from './chat.tsx';
import { editPopoverComponents } from './edit-popover.tsx';
import { fullscreenOverlayComponents } from './fullscreen-overlays.tsx';
import { iconComponents } from './icons.tsx';
import { inputComponents } from './input.tsx';
import { labelBadgeComponents } from './label-badges.tsx';
import { markdownComponents } from './markdown.tsx';
import { messagesComponents } from './messages.tsx';
import { oauthComponents } from './oauth.tsx';
import { onboardingComponents } from './onboarding.tsx';
import { sessionListComponents } from './session-list.tsx';
import { slashCommandComponents } from './slash-command.tsx';
import { toastsComponents } from './toasts.tsx';
import { turnCardModesComponents } from './turn-card-modes.tsx';
import { turnCardComponents } from './turn-card.tsx';
import { CATEGORIES, type CategoryGroup, type ComponentEntry } from './types.ts';

export type * from './types.ts';

export const componentRegistry: ComponentEntry[] = [
  ...onboardingComponents,
  ...chatComponents,
  ...turnCardComponents,
  ...turnCardModesComponents,
  ...fullscreenOverlayComponents,
  ...actionCardsComponents,
  ...messagesComponents,
  ...inputComponents,
  ...toastsComponents,
  ...slashCommandComponents,
  ...markdownComponents,
  ...iconComponents,
  ...oauthComponents,
  ...labelBadgeComponents,
  ...sessionListComponents,
  ...editPopoverComponents,
];

export function getCategories(): CategoryGroup[] {
  return CATEGORIES.map((name) => ({
    name,
    components: componentRegistry.filter(({ category }) => category === name),
  })).filter(({ components }) => components.length > 0);
}

export function getComponentById(id: string): ComponentEntry | undefined {
  return componentRegistry.find((entry) => entry.id === id);
}
