/*
 * Builds the steps of a scene from small functions. A call such as `click(target)` does nothing
 * yet: it returns a step, which looks up its target when the scene runs it with the page. Lookups
 * such as `role`, `css` and `text` work the same way and can be passed wherever a target is
 * expected.
 */
import type { Locator, Page } from 'playwright-core';
import type { RunningSample } from './sample-home.ts';
import { composer, go, row, untilShown } from './window-driver.ts';

// Functions for writing scenes. They find a control, or do something with it.

export type Step = (page: Page, sample: RunningSample) => Promise<unknown>;
type Target = string | RegExp | ((page: Page) => Locator);

/**
 * Returns a control. A string finds the last button with that name, because menus and dialogs are appended to the
 * document.
 */
export const find = (page: Page, target: Target) =>
  typeof target === 'function' ? target(page) : page.getByRole('button', { name: target, exact: true }).last();
/**
 * Unlike the button names in `find`, a string here matches part of the name and ignores case.
 */
export const role = (kind: Parameters<Page['getByRole']>[0], name?: string | RegExp) => (page: Page) =>
  page.getByRole(kind, { name }).last();
export const css = (selector: string) => (page: Page) => page.locator(selector).last();
export const text = (words: string | RegExp) => (page: Page) => page.getByText(words).last();
export const nav = (id: string) => css(`[data-row-id="nav:${id}"]`);
export const chevron = (id: string) => css(`[data-row-id="nav:${id}"] [data-no-dnd]`);

export const at =
  (route: string): Step =>
  (page) =>
    go(page, route);
export const sees =
  (target: Target): Step =>
  (page) =>
    find(page, target).waitFor();
export const click =
  (target: Target): Step =>
  (page) =>
    find(page, target).click();
export const press =
  (target: Target, key: string): Step =>
  (page) =>
    find(page, target).press(key);
/**
 * Clicks without the mouse. Used for a control that is visible only under the pointer, or partly covered by another
 * one.
 */
export const trigger =
  (target: Target): Step =>
  (page) =>
    find(page, target).dispatchEvent('click');
export const fill =
  (target: Target, words: string): Step =>
  (page) =>
    find(page, target).fill(words);
export const rightClick =
  (target: Target): Step =>
  (page) =>
    find(page, target).click({ button: 'right', position: { x: 60, y: 14 } });
export const chat =
  (id: string): Step =>
  async (page) => {
    await go(page, `allSessions/session/${id}`);
    // Without this wait, the next step could act on the chat that was open before.
    await untilShown(page, id);
  };
export const type =
  (words: string): Step =>
  async (page) => {
    // Replaces what an earlier scene has typed. The keys are then pressed one by one, so that the
    // field reacts to each of them and can open its menus.
    await composer(page).clear();
    await composer(page).pressSequentially(words);
  };
/**
 * `void` drops the promise inside the page, so the step ends without waiting for the message to be
 * handled. A scene can thus show a chat at work.
 */
export const say =
  (id: string, words: string): Step =>
  (page) =>
    page.evaluate(([id, words]) => void window.appBridge.sendMessage(id, words), [id, words] as const);
/**
 * The file is created inside the page, because a `DataTransfer` belongs to the browser. Its
 * content is its own name.
 */
export const attach =
  (name: string): Step =>
  (page) =>
    composer(page).evaluate((field, name) => {
      const dataTransfer = new DataTransfer();
      dataTransfer.items.add(new File([name], name));
      field.dispatchEvent(new DragEvent('drop', { bubbles: true, cancelable: true, dataTransfer }));
    }, name);

export const menu = sees(role('menu'));
export const dialog = sees(role('dialog'));
export const item = (name: string) => role('menuitem', name);
/**
 * Returns two steps, so a scene has to spread it. `nth=1` is the second open menu, since the count
 * begins at 0.
 */
export const submenu = (name: string): Step[] => [trigger(item(name)), sees(css('[role=menu] >> nth=1'))];
export const listRow = (id: string) => (page: Page) => row(page, id);
export const inChat = (name: string | RegExp) => (page: Page) =>
  page.locator('main').getByRole('button', { name }).last();
export const region = (name: string) => sees(role('region', name));
/**
 * Clicks only if the target is folded, so scenes can repeat this step without closing it again.
 */
export const unfold =
  (target: Target): Step =>
  async (page) => {
    if ((await find(page, target).getAttribute('aria-expanded')) === 'false') await find(page, target).click();
  };
