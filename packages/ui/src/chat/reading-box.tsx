import { memo, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { withoutUnfinishedMarkup } from '../markdown/arriving-text.ts';
import { Markdown, type MarkdownProps } from '../markdown/markdown.tsx';
import { STREAMING_BUFFER_CONFIG } from './hold-back.ts';
import { type CardMemory, findPlace, returnToPlace } from './reading-place.ts';
import { hasSelection, TextFollower } from './text-follower.ts';
import type { ShownText } from './use-shown-texts.ts';

export interface ReadingBoxProps {
  texts: readonly ShownText[];
  /** Whether the last text is still arriving. */
  isArriving: boolean;
  /** While the turn runs, more texts may follow. */
  isTurnComplete?: boolean;
  /** Called when the turn is complete and none of its comments is in view. */
  onCommentsUnseen?: () => void;
  /** Remembers the place in the texts when the box is removed. */
  memory?: CardMemory;
  onOpenFile?: (path: string) => void;
  onOpenUrl?: (url: string) => void;
}

/** The scrolling part of a card. Its texts can be read while the next ones arrive. */
export function ReadingBox(props: ReadingBoxProps) {
  const { texts, isArriving, isTurnComplete = true, memory, onCommentsUnseen, onOpenFile, onOpenUrl } = props;
  const box = useRef<HTMLDivElement>(null);
  const follower = useRef<TextFollower>(undefined);
  // Also follows the last words, which are drawn when the text is complete.
  const [isGrowing] = useState(isArriving || !isTurnComplete || memory?.place === 'end');

  useLayoutEffect(() => {
    const view = box.current;
    if (!(view?.firstElementChild instanceof HTMLElement)) return undefined;
    const started = isGrowing ? new TextFollower(view, view.firstElementChild) : undefined;
    follower.current = started;
    started?.start();
    const stop = memory?.place && returnToPlace(memory.place, view, started);
    return () => {
      stop?.();
      if (memory) memory.place = findPlace(view, started);
      started?.dispose();
    };
  }, [isGrowing, memory]);
  // A short text that has waited below the view is shown when it is complete.
  useLayoutEffect(() => follower.current?.checkGoal(), [isArriving]);

  const onUnseen = useEffectEvent(() => onCommentsUnseen?.());
  const oldComments = isTurnComplete ? texts.filter(({ isComment }) => isComment).length : 0;
  // A layout effect, because an observer that does not know the newest comment would report that none is in view.
  useLayoutEffect(() => {
    const view = box.current;
    if (!view || oldComments === 0) return undefined;
    const inView = new Set<Element>();
    const observer = new IntersectionObserver((changes) => {
      for (const { target, isIntersecting } of changes) inView[isIntersecting ? 'add' : 'delete'](target);
      if (inView.size === 0 && !hasSelection(view)) onUnseen();
    });
    // Observes the text in each section, because the section also contains the line below the text.
    for (const comment of view.querySelectorAll('[data-search-exclude=true] > *')) observer.observe(comment);
    return () => observer.disconnect();
  }, [oldComments]);

  return (
    <div
      ref={box}
      // Keeps room for the scroll bar, because otherwise all lines would break anew when it appears.
      className="response-body overflow-y-auto py-4 pr-2.5 pl-5 text-sm select-text [scrollbar-gutter:stable]"
    >
      <div>
        {texts.map(({ id = 'text', text, isComment }, index) => {
          const isGrowingText = isArriving && index === texts.length - 1;
          return (
            <section
              key={id}
              data-text={id}
              aria-busy={isGrowingText}
              // The search counts only the answer of a turn that is complete.
              data-search-exclude={isTurnComplete && isComment}
              // The line between two texts belongs to the upper one, so that the lower one does not move without it. Its
              // margin is larger than the padding of the view, so that it is hidden when the lower text is at the top.
              className="not-last:mb-4.5 not-last:border-b not-last:pb-4"
            >
              <Text isArriving={isGrowingText} onUrlClick={onOpenUrl} onFileClick={onOpenFile}>
                {text}
              </Text>
            </section>
          );
        })}
      </div>
    </div>
  );
}

const Text = memo(function Text({ children, isArriving, ...props }: MarkdownProps & { isArriving: boolean }) {
  return <Markdown {...props}>{useThrottled(children, isArriving)}</Markdown>;
});

function useThrottled(text: string, isThrottled: boolean): string {
  const [shown, setShown] = useState(text);
  const shownAt = useRef<number>(undefined);
  useEffect(() => {
    if (!isThrottled) return undefined;
    shownAt.current ??= Date.now();
    const show = () => {
      shownAt.current = Date.now();
      setShown(text);
    };
    const timer = setTimeout(show, shownAt.current + STREAMING_BUFFER_CONFIG.CONTENT_THROTTLE_MS - Date.now());
    return () => clearTimeout(timer);
  }, [text, isThrottled]);
  return isThrottled ? withoutUnfinishedMarkup(shown) : text;
}
