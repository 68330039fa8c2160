import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { longConversation, openSession, storedMessages, VIEWPORT } from './conversation-helpers.ts';
import { type RunningSample, startSample } from './sample-home.ts';
import { composer, go, row, send, started, untilShown } from './window-driver.ts';

let sample: RunningSample;
let page: Page;

beforeAll(async () => {
  sample = await startSample({
    withSessions: false,
    async prepare({ addSession }) {
      await addSession({ id: 'long', name: 'Long', permissionMode: 'allow-all', messages: longConversation(1000) });
      const messages = longConversation(60);
      const [question, , answer] = messages;
      if (question && answer) {
        question.content = 'Where is the NEEDLE?';
        answer.content = `A nee**dle** and [a link](https://example.com/needle).\n\n${'More.\n\n'.repeat(60)}The last needle.`;
      }
      await addSession({ id: 'hay', name: 'Hay', messages });
      await addSession({ id: 'new', name: 'New', permissionMode: 'allow-all' });
      await addSession({ id: 'explained', name: 'Explained', permissionMode: 'allow-all' });
      await addSession({ id: 'interrupted', name: 'Interrupted', permissionMode: 'allow-all' });
      await addSession({ id: 'listed', name: 'Listed', permissionMode: 'allow-all', messages: longConversation(20) });
      await addSession({ id: 'plan', name: 'Plan', permissionMode: 'safe' });
      await addSession({ id: 'short', name: 'Short', messages: storedMessages({ type: 'user', content: 'Hi' }) });
    },
  });
  page = await sample.application.onlyPage();
  await page.setViewportSize({ width: 1300, height: 800 });
});
afterAll(() => sample.stop());

const turns = () => page.locator('[data-turn]');
const distanceToEnd = () =>
  page.locator(VIEWPORT).evaluate((view) => view.scrollHeight - view.scrollTop - view.clientHeight);
/** Returns the element's vertical position after the scrolling has stopped. */
const placeAtRest = (shown: Locator) =>
  shown.evaluate(async (element) => {
    for (let still = 0, top = 0; ;) {
      await new Promise(requestAnimationFrame);
      const now = element.getBoundingClientRect().top;
      still = now === top ? still + 1 : 0;
      top = now;
      if (still === 10) return top;
    }
  });
/**
 * Returns the element's vertical positions in this many frames, or in all frames until the agent has finished. A resize
 * observer measures them, because it is called directly before a frame is drawn. At any other time, the view may not have
 * been scrolled to its new position yet.
 */
const placesInFrames = (shown: Locator, count?: number) =>
  shown.evaluate(async (element, count) => {
    const places: number[] = [];
    while (count === undefined ? document.querySelector('[data-processing]') : places.length < count) {
      await new Promise<void>((resolve) => {
        const frame = new ResizeObserver(() => {
          places.push(element.getBoundingClientRect().top);
          frame.disconnect();
          resolve();
        });
        requestAnimationFrame(() => frame.observe(document.body));
      });
    }
    return places;
  }, count);
const isAtEnd = () => expect.poll(distanceToEnd).toBeLessThan(2);

test('a long session opens at its end, and loading older turns does not move the visible ones', async () => {
  await openSession(page, 'long');
  await page.getByText('Answer 499').waitFor();
  await isAtEnd();
  expect(await turns().count()).toBe(20);

  for (const hidden of [980, 960]) {
    await page.getByText(`Scroll up for earlier messages (${hidden} more)`).waitFor({ state: 'attached' });
    // Records the position of the topmost turn in each frame, after scrolling to the top.
    const places = await page.locator(VIEWPORT).evaluate(async (view) => {
      view.scrollTop = 0;
      const turn = view.querySelector('[data-turn]');
      const tops = [];
      for (let frame = 0; frame < 10; frame++) {
        tops.push(turn?.getBoundingClientRect().top ?? Number.NaN);
        await new Promise(requestAnimationFrame);
      }
      return tops;
    });
    expect(Math.max(...places) - Math.min(...places)).toBeLessThan(1);
    expect(await turns().count()).toBe(1020 - hidden);
  }
});

test('leaving a conversation while it scrolls also ends its work in each frame', async () => {
  await openSession(page, 'hay');
  await isAtEnd();
  const left = page.locator(VIEWPORT).evaluate(async (view) => {
    while (view.isConnected) {
      view.scrollTop -= 1;
      await new Promise(requestAnimationFrame);
    }
  });
  await go(page, 'allSessions/session/short');
  await left;
  await page.getByText('Hi', { exact: true }).waitFor();
  const framesAskedFor = () =>
    page.evaluate(async () => {
      const ask = window.requestAnimationFrame;
      let count = 0;
      window.requestAnimationFrame = (draw) => (count++, ask(draw));
      await new Promise((resolve) => setTimeout(resolve, 300));
      window.requestAnimationFrame = ask;
      return count;
    });
  await expect.poll(framesAskedFor).toBe(0);
});

test('the view follows a working agent until the user scrolls away, and then stands still', async () => {
  let isDone = false;
  const step = { tool: { name: 'Bash', input: { command: 'sleep 0.1' } } };
  sample.provider.use({ when: 'Work on', reply: () => (isDone ? { text: 'All done.\n\n'.repeat(12) } : step) });
  await openSession(page, 'long');
  await started(page); // The mouse wheel affects only an element that has already been painted.
  await page.mouse.move(900, 300);
  await page.mouse.wheel(0, -400);
  await expect.poll(distanceToEnd).toBeGreaterThan(300);

  // Sending a message scrolls back to the end.
  await send(page, 'Work on');
  const card = page.locator('[data-turn]:has-text("Work on") + [data-turn]');
  // Clicks without the mouse. Otherwise the driver would first scroll to the moving card, and the page would take that
  // for scrolling by the user.
  await card.locator('[aria-expanded=false]').first().dispatchEvent('click');
  await card.getByRole('img', { name: 'completed' }).nth(3).waitFor();
  await isAtEnd();

  await page.mouse.move(900, 200);
  await page.mouse.wheel(0, -300);
  await expect.poll(distanceToEnd).toBeGreaterThan(280);
  const read = page.getByText('Question 498');
  const place = await placeAtRest(read);
  isDone = true;
  await card.getByText('All done.').nth(11).waitFor();
  await page.locator('[data-processing]').waitFor({ state: 'detached' });
  expect(await placeAtRest(read)).toBe(place);

  // A view that is at the end stays there, even if the message field grows.
  await page.locator(VIEWPORT).evaluate((view) => view.scrollTo(0, view.scrollHeight));
  await composer(page).click();
  await page.keyboard.insertText('line\n'.repeat(8));
  await isAtEnd();
});

test('an answer can be read from its start while it arrives, and then neither its text nor its card changes', async () => {
  const paragraph = (number: number) => `第${number}段落。${'合計は一度だけ丸めます。'.repeat(12)}`;
  const text = Array.from({ length: 60 }, (_, number) => paragraph(number + 1)).join('\n\n');
  const comment = { text: paragraph(0), tool: { name: 'Bash', input: { command: 'sleep 1' } } };
  sample.provider.use({ when: 'Tell me', reply: [comment, { text, pieces: 80, delayMs: 100 }] });
  await openSession(page, 'long');
  await send(page, 'Tell me');
  const read = page.locator('article', { hasText: '第1段落' }).getByText('第1段落');
  const card = await page.locator('article', { has: page.getByText('第20段落') }).elementHandle();
  const place = await placeAtRest(read);
  expect(await page.locator('[data-conversation]').getByRole('status').count()).toBe(1);
  await page.locator('[data-processing]').waitFor({ state: 'detached' });
  expect(await placeAtRest(read)).toBeCloseTo(place, 0);
  expect(place).toBeGreaterThan(0);
  expect(await card?.evaluate((element) => element.isConnected && element.textContent)).toContain('第60段落');
});

test('a reader who follows the end of an answer also sees its last words, and they do not move', async () => {
  const text = Array.from({ length: 40 }, (_, number) => `${number + 1}行目です。`).join('\n\n');
  sample.provider.use({ when: 'Count', reply: { text, pieces: 20, delayMs: 200 } });
  await openSession(page, 'short');
  await send(page, 'Count');
  await page.locator('article').getByText('25行目').waitFor();
  const body = page.locator('article .response-body');
  await body.hover();
  const distance = () => body.evaluate((box) => box.scrollHeight - box.scrollTop - box.clientHeight);
  // Turns the wheel again if new text has arrived during the scrolling.
  const turnWheel = () => page.mouse.wheel(0, 5000);
  await expect.poll(() => turnWheel().then(distance)).toBeLessThan(2);
  await page.locator('[data-processing]').waitFor({ state: 'detached' });
  const last = page.locator('article').getByText('40行目');
  await last.waitFor();
  await expect.poll(distance).toBeLessThan(2);

  // A paragraph above becomes longer, like a diagram that is drawn late.
  const place = await placeAtRest(last);
  const grow = (text: string) => body.getByText(text).evaluate((line) => (line.style.paddingBottom = '200px'));
  await grow('30行目');
  for (const shown of await placesInFrames(last, 10)) expect(shown).toBeCloseTo(place, 0);

  // The reader has scrolled up a little, and types the next message.
  await page.mouse.wheel(0, -60);
  await expect.poll(distance).toBeGreaterThan(50);
  const left = await placeAtRest(last);
  await composer(page).press('Shift');
  await grow('10行目');
  expect(await placeAtRest(last)).toBeCloseTo(left, 0);
});

const comment = (text: string) => ({
  text,
  tool: { name: 'Bash', input: { command: 'sleep 1' } },
  pieces: 10,
  delayMs: 200,
});

test('the texts of a turn stand one below the other, and none of them moves, also when the turn ends', async () => {
  const line = '合計は一度だけ丸めます。';
  sample.provider.use({
    when: 'Comment',
    reply: [comment(`最初。${line.repeat(20)}`), comment(`次。${line.repeat(20)}`), { text: '最後。' }],
  });
  await openSession(page, 'new');
  await send(page, 'Comment');
  const first = page.locator('article p', { hasText: '最初' });
  await page.locator('article').getByText('次。').waitFor();
  await first.click({ clickCount: 3 });
  const places = await placesInFrames(first);
  expect(Math.max(...places) - Math.min(...places)).toBeLessThan(3);
  expect(await page.locator('article section').allTextContents()).toMatchObject([/最初/, /次/, /最後/]);
  expect(await page.evaluate(() => `${getSelection()}`)).toContain('最初');
});

test('texts that do not fit turn to the start of the newest one, unless somebody reads an earlier one', async () => {
  const lines = Array.from({ length: 25 }, () => '合計は一度だけ丸めます。').join('\n\n');
  const texts = [comment(`最初。\n\n${lines}`), comment(`次。\n\n${lines}`), comment(`答え。\n\n${lines}`)];
  sample.provider.use({ when: 'Explain', reply: [...texts.slice(0, 2), { ...texts[2], tool: undefined }] });
  const card = page.locator('article').last();
  const isAtTop = async (text: string) => {
    const line = card.getByText(text);
    await placeAtRest(line);
    const [top, boxTop] = await line.evaluate((element) =>
      [element, element.closest('.response-body')].map((part) => part?.getBoundingClientRect().top ?? 0),
    );
    expect((top ?? 0) - (boxTop ?? 0)).toBeCloseTo(15, 0);
  };
  await openSession(page, 'explained');
  await send(page, 'Explain');
  await card.getByText('答え。').waitFor();
  await isAtTop('答え。');
  await page.locator('[data-processing]').waitFor({ state: 'detached' });
  await isAtTop('答え。');
  expect(await card.locator('section').count()).toBe(1);

  await send(page, 'Explain');
  // A click would first scroll to the line.
  await card.getByText('最初。').evaluate((line) => getSelection()?.selectAllChildren(line));
  await page.locator('[data-processing]').waitFor({ state: 'detached' });
  await isAtTop('最初。');
  expect(await card.locator('section').count()).toBe(3);

  await send(page, 'Explain');
  await page.locator('article').nth(2).getByText('最初。').waitFor();
  await page.locator(VIEWPORT).evaluate((view) => view.scrollBy(0, -60));
  await page.locator('[data-processing]').waitFor({ state: 'detached' });
  await isAtTop('最初。');
  await page.locator(VIEWPORT).evaluate((view) => view.scrollTo(0, view.scrollHeight));
  await isAtTop('答え。');
});

test.each([
  ['above the view', 100],
  ['in view', 0],
])('a comment stays when the next message interrupts the turn, with another comment %s', async (where, place) => {
  const lines = Array.from({ length: 30 }, () => '合計は一度だけ丸めます。').join('\n\n');
  const tool = { name: 'Bash', input: { command: 'sleep 60', description: `Wait ${where}` } };
  sample.provider.use({ when: `Work ${where}`, reply: [comment('最初。'), { text: `${where}\n\n${lines}`, tool }] });
  await openSession(page, 'interrupted');
  await send(page, `Work ${where}`);
  const card = page.locator('article', { hasText: where });
  await page.getByText(`Wait ${where}`).waitFor();
  const scrollTo = (top: number) => card.locator('.response-body').evaluate((box, top) => box.scrollTo(0, top), top);
  await scrollTo(place);
  await send(page, '!say ok');
  await page.locator('[data-processing]').waitFor({ state: 'detached' });
  await scrollTo(100);
  await placeAtRest(page.locator(VIEWPORT)); // Waits until the page has noticed which comments are in view.
  expect(await card.count()).toBe(1);
});

test('an opened list of steps and a place in a long answer stay where the reader has put them', async () => {
  const text = Array.from({ length: 80 }, (_, number) => `${number + 1}行目です。`).join('\n\n');
  const steps = [{ tool: { name: 'Bash', input: { command: 'true' } } }, { text, pieces: 40, delayMs: 100 }];
  sample.provider.use({ when: 'Go on', reply: steps });
  await openSession(page, 'listed');
  await send(page, 'Go on');
  const card = page.locator('article').last();
  await card.getByText('5行目').first().waitFor();
  const line = page.locator('[aria-expanded=false]:not([aria-haspopup])').last();
  await line.dispatchEvent('click'); // The driver's own click would first scroll to the line.
  const opened = page.locator('[data-turn] [aria-expanded=true]').last();
  const place = await placeAtRest(opened);
  await page.locator('[data-processing]').waitFor({ state: 'detached' });
  expect(await placeAtRest(opened)).toBe(place);

  await card.locator('.response-body').evaluate((box) => box.scrollTo(0, 900));
  const read = () =>
    card.evaluate((element) => {
      const box = element.querySelector('.response-body');
      return (box?.scrollHeight ?? 0) > 2000 && box?.scrollTop;
    });
  await expect.poll(read).toBe(900);
  await go(page, 'allSessions/session/short');
  await untilShown(page, 'short');
  await go(page, 'allSessions/session/listed');
  await untilShown(page, 'listed');
  await expect.poll(read).toBe(900);
});

test('the steps of an answer open below the clicked line, which does not move', async () => {
  const tools = Array.from({ length: 20 }, () => ({ name: 'Bash', input: { command: 'true' } }));
  sample.provider.use({ when: 'Take steps', reply: [{ tools }, { text: 'All steps taken.' }] });
  await openSession(page, 'long');
  await send(page, 'Take steps');
  await page.getByText('All steps taken.').waitFor();
  await page.locator('[data-processing]').waitFor({ state: 'detached' });
  const line = page.locator('[aria-expanded]', { hasText: 'Steps Completed' }).last();
  const place = await placeAtRest(line);
  for (const isOpen of [true, false]) {
    await line.click();
    await expect.poll(() => line.getAttribute('aria-expanded')).toBe(String(isOpen));
    expect(await placeAtRest(line)).toBe(place);
  }
});

test('a plan can be read from its start, also after a long comment', async () => {
  const line = '合計は一度だけ丸めます。';
  sample.write('sessions/plan/plans/plan.md', `計画の始まり。\n\n${`${line}\n\n`.repeat(40)}`);
  const planPath = join(sample.workspace.rootPath, 'sessions/plan/plans/plan.md');
  const submit = { name: 'mcp__session__SubmitPlan', input: { planPath } };
  sample.provider.use({ when: 'Plan it', reply: { text: line.repeat(60), tool: submit, pieces: 10, delayMs: 200 } });
  await openSession(page, 'plan');
  await send(page, 'Plan it');
  await page.getByText('Accept Plan').waitFor();
  await isAtEnd();
  const view = await page.locator(VIEWPORT).boundingBox();
  expect(await placeAtRest(page.getByText('計画の始まり。'))).toBeGreaterThan(view?.y ?? Infinity);
});

test('the scroll position is kept when content shrinks and grows within a frame, and at the end also when zooming', async () => {
  await openSession(page, 'long');
  await started(page);
  // Makes the content shorter for a moment and forces a layout, as a card does when it measures itself.
  const shake = () =>
    page.locator(VIEWPORT).evaluate(async (view) => {
      const last = [...view.querySelectorAll<HTMLElement>('[data-turn]')].at(-1);
      const frame = view.parentElement?.parentElement;
      if (!last || !frame) throw new Error('There is no conversation');
      for (let round = 0; round < 30; round++) {
        last.style.display = 'none';
        frame.style.marginBottom = '-150px';
        view.getBoundingClientRect();
        last.style.display = '';
        frame.style.marginBottom = `${(round % 3) * 20}px`;
        last.style.paddingBottom = `${(round % 4) * 30}px`;
        for (let frames = round % 3; frames >= 0; frames--) await new Promise(requestAnimationFrame);
      }
    });
  await isAtEnd();
  await shake();
  await isAtEnd();
  const size = () => page.evaluate(() => devicePixelRatio);
  await page.evaluate(() => window.appBridge.menuZoomIn());
  await expect.poll(size).toBeGreaterThan(1);
  await isAtEnd();
  await page.evaluate(() => window.appBridge.menuZoomReset());
  await expect.poll(size).toBe(1);
  await isAtEnd();

  await page.mouse.move(900, 300);
  await page.mouse.wheel(0, -100);
  const read = page.getByText('Question 499');
  const place = await placeAtRest(read);
  expect(await distanceToEnd()).toBeGreaterThan(90);
  await shake();
  expect(await placeAtRest(read)).toBe(place);
});

test('every way to scroll up stops following a growing answer', async () => {
  await openSession(page, 'long');
  await started(page);
  await page.locator(VIEWPORT).evaluate((view) => {
    const last = [...view.querySelectorAll<HTMLElement>('[data-turn]')].at(-1);
    let height = 0;
    const grow = () => {
      if (last?.isConnected) last.style.paddingBottom = `${(height += 3)}px`;
      requestAnimationFrame(grow);
    };
    grow();
  });
  const input = await page.context().newCDPSession(page);
  const thumb = page.locator('[data-conversation] [data-slot=scroll-bar] > div');
  const ways: Record<string, () => Promise<unknown>> = {
    async wheel() {
      for (let step = 0; step < 12; step++) await page.mouse.wheel(0, -5);
    },
    key: () => page.keyboard.press('PageUp'),
    async 'scroll bar'() {
      // The scroll bar's handle shrinks all the time, so its position is read each time.
      const place = await thumb.boundingBox();
      await page.mouse.move(1290, (place?.y ?? 0) + (place?.height ?? 0) / 2);
      await page.mouse.down();
      await page.mouse.move(1290, 200, { steps: 5 });
      await page.mouse.up();
    },
    focus: () => page.evaluate(`document.querySelector('[data-turn] button').focus()`),
    async touch() {
      const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', ...touchPoints: { x: number; y: number }[]) =>
        input.send('Input.dispatchTouchEvent', { type, touchPoints });
      await touch('touchStart', { x: 900, y: 200 });
      for (let y = 210; y < 400; y += 10) await touch('touchMove', { x: 900, y });
      await touch('touchEnd');
    },
  };
  for (const [name, scrollUp] of Object.entries(ways)) {
    await page.locator(VIEWPORT).evaluate((view) => view.scrollTo(0, view.scrollHeight));
    await page.mouse.click(900, 300); // Gives the conversation the focus, so that it receives the keys.
    await expect.poll(distanceToEnd).toBeLessThan(50);
    await scrollUp();
    await expect.poll(distanceToEnd, { message: name }).toBeGreaterThan(500);
  }
});

test('the search marks the visible matches, moves between them, and does not change the elements of the page', async () => {
  const marked = (name: string) =>
    page.evaluate((name) => Array.from(CSS.highlights.get(name) ?? [], (range) => `${range}`), name);
  const currentIsInSight = () =>
    page.evaluate(() => {
      const [range] = CSS.highlights.get('search-match-current') ?? [];
      if (!(range instanceof Range)) return false;
      const { left, top } = range.getBoundingClientRect();
      return document.elementFromPoint(left + 2, top + 4)?.contains(range.startContainer);
    });

  await openSession(page, 'short');
  await row(page, 'short').click();
  await page.keyboard.press('ControlOrMeta+f');
  const searchBox = page.getByLabel('セッションを検索');
  await searchBox.fill('needle');
  await row(page, 'hay').click();

  // The oldest match is forty turns above the first turn that is drawn when a session opens.
  await expect.poll(() => marked('search-match-current')).toEqual(['NEEDLE']);
  await expect.poll(currentIsInSight).toBe(true);
  expect(await marked('search-match')).toEqual(['NEEDLE', 'needle', 'needle']);

  // The last match is at the end of an answer that has its own scroll bar. The third press stays there, because no
  // match follows.
  for (let press = 0; press < 3; press++) await page.keyboard.press('ControlOrMeta+g');
  const currentLine = () =>
    page.evaluate(() => [...(CSS.highlights.get('search-match-current') ?? [])][0]?.startContainer.textContent);
  await expect.poll(currentLine).toBe('The last needle.');
  await expect.poll(currentIsInSight).toBe(true);

  await send(page, '!say another needle');
  await page.locator('article', { hasText: 'another needle' }).waitFor();
  await expect.poll(() => marked('search-match')).toHaveLength(5);
  const text = `The needle of an answer that is still arriving.${' More.'.repeat(200)}`;
  sample.provider.use({ when: 'Slowly', reply: { text, pieces: 40, delayMs: 100 } });
  await send(page, 'Slowly');
  await expect.poll(() => marked('search-match')).toHaveLength(6);
  expect(await page.locator('[data-processing]').count()).toBe(1);
  await page.locator('[data-processing]').waitFor({ state: 'detached' });
  await searchBox.fill('');
  await expect.poll(() => marked('search-match')).toEqual([]);

  // In a conversation that is already open, typing a search text does not scroll. Only the key for the next match does.
  await searchBox.fill('needle');
  await expect.poll(() => marked('search-match')).not.toEqual([]);
  expect(await marked('search-match-current')).toEqual([]);
  await page.keyboard.press('ControlOrMeta+g');
  await expect.poll(() => marked('search-match-current')).toEqual(['NEEDLE']);
});
