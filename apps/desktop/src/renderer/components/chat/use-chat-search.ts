import type { AssistantTurn } from '@zorva-agent/ui/chat/turn-utils.ts';
import { type RefObject, useEffect, useEffectEvent, useMemo, useRef, useState } from 'react';
import { countOccurrences, findRanges, searchPattern } from './find-text.ts';
import type { ChatTurn } from './turns.ts';

/** If the current match is closer than this to an edge of the view, the view scrolls. */
const COMFORT_PX = 128;
const MARK_DELAY_MS = 50;
const NO_RANGES: Marks = { pattern: null, byTurn: new Map() };

interface Marks {
  pattern: RegExp | null;
  /** The matches in each drawn turn that contains the query. */
  byTurn: Map<string, Range[]>;
}

interface Match {
  turnKey: string;
  turnIndex: number;
  indexInTurn: number;
}

export interface ChatSearch {
  count: number;
  index: number;
  currentTurnKey?: string;
  matchingTurnKeys: ReadonlySet<string>;
  /**
   * Goes to the next or the previous match. The first call goes to the first match. A step beyond the last match
   * changes nothing.
   */
  step(by: 1 | -1): void;
}

interface Options {
  query: string;
  turns: ChatTurn[];
  /** The element that contains the drawn turns. Each turn has its key in `data-turn`. */
  listRef: RefObject<HTMLElement | null>;
  /** Called before the view moves to a turn, so that the turn can be drawn. */
  onReveal(turnIndex: number): void;
}

/** Finds the query in all turns, highlights it in the drawn turns, and scrolls to a match. */
export function useChatSearch({ query, turns, listRef, onReveal }: Options): ChatSearch {
  const pattern = useMemo(() => searchPattern(query), [query]);
  const found = useMemo(() => (pattern ? findInTurns(turns, pattern) : null), [turns, pattern]);
  const matchingTurnKeys = useMemo(() => new Set(found?.map((match) => match.turnKey)), [found]);
  const marks = useMarks(listRef, pattern, matchingTurnKeys);
  // Leaves out matches that only exist in the Markdown source, such as the address of a link, because they are not
  // visible.
  const matches = useMemo(
    () => found?.filter(({ turnKey, indexInTurn }) => indexInTurn < (marks.get(turnKey)?.length ?? Infinity)) ?? [],
    [found, marks],
  );

  // The initial choice is the first match, so that a conversation that opens during a search scrolls to it.
  const [choice, setChoice] = useState({ pattern, index: 0 });
  const isChosen = choice.pattern === pattern;
  const index = isChosen ? Math.max(0, Math.min(choice.index, matches.length - 1)) : 0;
  const current = matches[index];
  const currentTurn = turns[current?.turnIndex ?? -1];
  // Does not move to an answer that is still arriving, because the view would then stop following it.
  const isArriving = currentTurn?.type === 'assistant' && !currentTurn.isComplete;
  const target = isChosen || (matches.length === 1 && !isArriving) ? current : undefined;
  const range = target && marks.get(target.turnKey)?.[target.indexInTurn];

  const targetId = target && `${query}\n${target.turnKey}\n${target.indexInTurn}`;
  const reachedId = useRef<string>(undefined);
  const goToTarget = useEffectEvent(() => {
    if (target) onReveal(target.turnIndex);
    if (range) bringIntoView(range);
    if (range || !target) reachedId.current = targetId;
  });
  useEffect(() => {
    if (reachedId.current !== targetId) goToTarget();
  }, [targetId, range]);

  useEffect(() => highlight('search-match', [...marks.values()].flat()), [marks]);
  useEffect(() => highlight('search-match-current', range ? [range] : []), [range]);

  function step(by: 1 | -1): void {
    const next = target ? index + by : index;
    if (matches[next]) setChoice({ pattern, index: next });
  }

  return {
    count: matches.length,
    index,
    currentTurnKey: current?.turnKey,
    matchingTurnKeys,
    step,
  };
}

function findInTurns(turns: ChatTurn[], pattern: RegExp): Match[] {
  return turns.flatMap((turn, turnIndex) => {
    if (turn.type === 'auth-request') return [];
    const text = turn.type === 'assistant' ? textOfAnswer(turn) : (turn.message.notice ?? turn.message.content);
    const length = countOccurrences(text, pattern);
    return Array.from({ length }, (_, indexInTurn) => ({ turnKey: turn.turnKey, turnIndex, indexInTurn }));
  });
}

/**
 * While the agent works, the turn's card shows one of its comments or the text that is arriving. So all of them are
 * searched, and `useChatSearch` leaves out the matches that are not visible.
 */
function textOfAnswer({ response, activities, isComplete }: AssistantTurn): string {
  if (response || isComplete) return response?.text ?? '';
  return activities.map(({ type, content }) => (type === 'intermediate' ? content : '')).join('\n');
}

/**
 * Returns where the searched text appears in the turns that the page has rendered. Searches again after each change of
 * the page, because code blocks are replaced when they are highlighted.
 */
function useMarks(listRef: Options['listRef'], pattern: RegExp | null, turnKeys: ReadonlySet<string>) {
  const [marks, setMarks] = useState(NO_RANGES);
  const mark = useEffectEvent((list: HTMLElement, pattern: RegExp) => {
    const byTurn = new Map<string, Range[]>();
    for (const element of list.querySelectorAll<HTMLElement>('[data-turn]')) {
      const key = element.dataset.turn ?? '';
      if (turnKeys.has(key)) byTurn.set(key, findRanges(element, pattern));
    }
    setMarks({ pattern, byTurn });
  });

  useEffect(() => {
    const list = listRef.current;
    if (!list || !pattern) return;
    let timer = 0;
    const markSoon = () => {
      timer ||= window.setTimeout(() => {
        timer = 0;
        mark(list, pattern);
      }, MARK_DELAY_MS);
    };
    const changes = new MutationObserver(markSoon);
    changes.observe(list, { childList: true, characterData: true, subtree: true });
    markSoon();
    return () => {
      changes.disconnect();
      clearTimeout(timer);
    };
  }, [listRef, pattern]);

  return (marks.pattern === pattern ? marks : NO_RANGES).byTurn;
}

function highlight(name: string, ranges: Range[]): (() => void) | undefined {
  if (ranges.length === 0) return undefined;
  const marked = new Highlight();
  for (const range of ranges) marked.add(range);
  marked.priority = Number(name === 'search-match-current');
  CSS.highlights.set(name, marked);
  return () => void CSS.highlights.delete(name);
}

/**
 * Scrolls every scrollable element around the match, until the match is visible in all of them. For example, a long
 * answer has its own scroll bar inside the conversation.
 */
function bringIntoView(range: Range): void {
  for (let box = range.startContainer.parentElement; box; box = box.parentElement) {
    if (!/auto|scroll/.test(getComputedStyle(box).overflow)) continue;
    const match = range.getBoundingClientRect();
    const { top, bottom, left, right, height, width } = box.getBoundingClientRect();
    const margin = Math.min(COMFORT_PX, height / 4);
    if (match.top < top + margin || match.bottom > bottom - margin) box.scrollTop += match.top - top - height / 2;
    if (match.left < left || match.right > right) box.scrollLeft += match.left - left - width / 2;
  }
}
