import { ActionCard, type ActionCardProps, type CardAction } from '@zorva-agent/ui/cards/action-card.tsx';
import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { logs } from '../log.ts';
import { defineEntry, type EntryDefinition } from '../registry/define-entry.ts';
import type { ComponentEntry } from '../registry/types.ts';

export type Texts<Name extends string> = Record<Name, string>;

export interface CardFace extends Pick<ActionCardProps, 'title' | 'tag' | 'brandColor' | 'sourceConnected'> {
  icon: LucideIcon;
  /**
   * The buttons of the card. Each key is a label, and its value is the text that a click logs. The first button has the
   * variant "ghost", and the last one "primary".
   */
  actions: Record<string, string>;
  body: ReactNode;
}

type CardDefinition<Props> = Omit<EntryDefinition<Props>, 'category' | 'wrapper' | 'layout' | 'component'> &
  /**
   * Either a function that returns the card's content, which is enough for most cards, or a component for a card with
   * state.
   */
  ({ face: (props: Props) => CardFace } | Pick<EntryDefinition<Props>, 'component'>);

export function defineCard<Props extends object>(card: CardDefinition<Props>): ComponentEntry {
  const { id, name, description, props, variants, mockData } = card;
  return defineEntry<Props>({
    id: `action-card-${id}`,
    name,
    description,
    props,
    variants,
    mockData,
    category: 'Action Cards',
    layout: 'top',
    wrapper: CardColumn,
    component: 'face' in card ? (values) => <SampleCard {...card.face(values)} /> : card.component,
  });
}

export function SampleCard({ icon: Icon, actions, body, ...frame }: CardFace) {
  const buttons = Object.entries(actions).map(([label, line], index, all): CardAction => {
    const later = index === all.length - 1 ? 'primary' : 'secondary';
    return { label, variant: index === 0 ? 'ghost' : later, onClick: logs(line) };
  });
  return (
    <ActionCard {...frame} icon={<Icon className="size-[14px] shrink-0" />} actions={buttons}>
      <div className="space-y-[12px]">{body}</div>
    </ActionCard>
  );
}

function CardColumn({ children }: { children: ReactNode }) {
  return <div className="mx-auto w-full max-w-[624px] p-[32px]">{children}</div>;
}
