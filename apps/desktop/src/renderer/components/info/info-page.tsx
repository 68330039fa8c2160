import { CHAT_LAYOUT } from '@zorva-agent/ui/chat/layout.ts';
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { Children, isValidElement, type ReactNode } from 'react';
import { PanelHeader } from '@/components/ui/panel-header.tsx';
import { ScrollArea } from '@/components/ui/scroll-area.tsx';
import { ContentState, type ContentStateProps, partsOf } from './content-state.tsx';

export interface Info_PageProps extends ContentStateProps {
  children: ReactNode;
  className?: string;
}

export interface Info_PageHeroProps {
  /** A picture that fills the frame around it. */
  avatar: ReactNode;
  title?: string;
  tagline?: string | null;
  className?: string;
}

/**
 * A page about one item, such as a source or a skill. Its header is also visible while the content is loading or
 * missing.
 */
export const Info_Page = Object.assign(Page, { Header: PanelHeader, Hero, Content });

function Page({ children, className, ...state }: Info_PageProps) {
  const content = Children.toArray(children).filter((child) => !isValidElement(child) || child.type !== PanelHeader);
  return (
    <div className={cn('flex h-full min-h-0 flex-col', className)}>
      {partsOf(children, PanelHeader).at(-1)}
      <ContentState {...state}>{content}</ContentState>
    </div>
  );
}

function Hero({ avatar, title, tagline, className }: Info_PageHeroProps) {
  return (
    <div className={cn('flex items-center gap-3 px-1', className)}>
      <div className="size-[32px] shrink-0 overflow-hidden rounded-[6px] ring-1 ring-foreground/8">{avatar}</div>
      <div className="min-w-0 space-y-0.5 select-text">
        {title && <h2 className="leading-tight font-semibold wrap-anywhere">{title}</h2>}
        {tagline && <p className="truncate text-sm text-foreground/60">{tagline}</p>}
      </div>
    </div>
  );
}

function Content({ children, className }: { children: ReactNode; className?: string }) {
  return (
    <ScrollArea className={cn('min-h-0 flex-1 mask-y-from-[calc(100%-32px)]', className)}>
      {/* Limits the width, because the viewport grows with its content. Otherwise, one long line would make the page
          wider. */}
      <div
        className={cn(CHAT_LAYOUT.maxWidth, 'space-y-7 px-5 py-[32px] contain-inline-size [text-wrap-style:pretty]')}
      >
        {children}
      </div>
    </ScrollArea>
  );
}
