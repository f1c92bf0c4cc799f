/*
 * Tries the playground's controls by keyboard and by touch, and fails when the expected outcome
 * doesn't appear. Each entry of `GESTURES` names what to show and holds a `work` function that
 * acts on a `Stage`. The entry must already be on show when `work` runs, since `work` doesn't show
 * it. Simple cases are built from selectors by `byKeys` and `byTaps`; drags, holds and swipes go
 * through the stage's raw touch events. The taps and swipes need a page with touch turned on.
 */
import assert from 'node:assert/strict';
import type { Locator, Page } from 'playwright-core';
import type { Shown, Stage } from './stage.ts';

type Gesture = Shown & { work: (stage: Stage) => Promise<unknown> };

/**
 * For a string, `exact` demands the whole name in the same case; for a pattern it has no effect.
 */
const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true });
/**
 * Without `exact`, a part of the name is enough, in any case, so a shortcut shown beside the label
 * does no harm.
 */
const item = (page: Page, name: string) => page.getByRole('menuitem', { name });

/** Tab must reach the control, and the keys must bring about what the selector finds. */
const byKeys = (id: string, control: string, keys: string[], outcome: string): Gesture => ({
  id,
  async work(stage) {
    // `tabTo` throws if the focus never gets there, so a control that only a mouse can reach fails
    // before a key is pressed.
    await stage.tabTo(stage.page.locator(control).first());
    await stage.press(...keys);
    // Waits until the outcome is visible. With no keys, as for the tooltip, the focus alone must
    // bring it about.
    await stage.page.locator(outcome).first().waitFor();
  },
});

/** Taps each but the last, which must then be there. */
const byTaps = (id: string, ...selectors: string[]): Gesture => ({
  id,
  async work({ page }) {
    // Of three selectors the first two are tapped in order. Each tap waits for its target, so a
    // menu may take its time to open.
    for (const selector of selectors.slice(0, -1)) await page.locator(selector).first().tap();
    await page.locator(selectors.at(-1)!).first().waitFor();
  },
});

/**
 * The handle must travel as far as the finger, give or take less than 6 pixels: 75 passes, 86
 * doesn't. That catches a handle that lags, jumps or stays where it was.
 */
async function assertFollowsFinger(stage: Stage, handle: Locator): Promise<void> {
  const left = async () => (await handle.boundingBox())!.x;
  // Must be read before the swipe, as only the difference counts, not where the handle stands in
  // the window.
  const before = await left();
  await stage.swipe(handle, 80, 0);
  const moved = (await left()) - before;
  assert.ok(Math.abs(moved - 80) < 6, `The finger moved by 80, the handle by ${moved}`);
}

/**
 * The same taps serve all four sides; without a variant the entry is shown in its plain form. The
 * variant comes after the spread, as `byTaps` sets none.
 */
const drawer = (variant?: string): Gesture => ({
  ...byTaps('popups', 'text=Drawer', '[data-slot=drawer-content] >> text=Delete', 'text=can’t be undone'),
  variant,
});

/**
 * The names are free text, but each `id` and `variant` must exist in the playground's registry.
 * Spreading '123456' presses six single keys. An outcome has to be something that isn't there
 * beforehand, or the gesture would pass without having worked: ArrowDown in the calendar goes one
 * week on, so the 19th must be selected after starting from the 12th. The toast's outcome asks for
 * two things at once, the old text gone and the new one there.
 */
export const GESTURES: Record<string, Gesture> = {
  'keys: tooltip': byKeys('buttons', '[aria-label=Search]', [], 'text="Search"'),
  'keys: switch': byKeys('fields', '[role=switch]', ['Space'], 'label:has-text("Notifications") [aria-checked=false]'),
  'keys: secret': byKeys('fields', '[aria-label=Show]', ['Enter'], '[aria-label=Key][type=text]'),
  'keys: tabs': byKeys('bars', '[role=tab]', ['ArrowRight'], 'text=How an agent'),
  'keys: chips': byKeys('filter-chips', 'text=Images', ['Space'], '[aria-pressed=true]:text("Images")'),
  'keys: panels': byKeys('resizable-panels', '[role=separator]', ['ArrowRight'], '[aria-valuenow="44"]'),
  'keys: select': byKeys('select', '[role=combobox]', ['Enter', 'ArrowDown', 'Enter'], 'button:has-text("Execute")'),
  'keys: filterable select': byKeys(
    'filterable-select',
    '[aria-label=Sources]',
    ['Enter', 'N', 'o', 'Enter'],
    '[aria-selected=true]:has-text("Notion")',
  ),
  'keys: model': byKeys('model-select', 'button', ['Enter', 'End', 'Enter'], 'button:not(:has-text("gpt"))'),
  'keys: colour': byKeys('color-picker', 'button', ['Enter', 'ArrowUp'], 'input:not([value="10B981"])'),
  'keys: colour row': byKeys('color-row', '[aria-label="#ef4444"]', ['Enter'], '[role=img][aria-label*=ef4444]'),
  'keys: calendar': byKeys(
    'calendar',
    '[data-day="2026-03-12"] button',
    ['ArrowDown', 'Enter'],
    '[data-day="2026-03-19"][data-selected]',
  ),
  'keys: submenu': byKeys('menus', '[data-header-menu]', ['Enter', 'm', 'ArrowRight'], 'text=/New Chat/i'),
  'keys: context menu': byKeys('menus', 'text=Right-click', ['Shift+F10', 'd'], 'text=can’t be undone'),
  'keys: share': byKeys('popups', 'text=Share', ['Enter', ...'123456'], '[type=submit]:enabled'),
  'keys: popover': byKeys('popups', 'text=Popover', ['Enter'], 'text=stays inside'),
  'keys: back from a drawer': byKeys('popups', 'text=Drawer', ['Enter', 'Escape'], ':focus:text("Drawer")'),
  'keys: rename': byKeys('rename-dialog', 'input', ['Backspace'], '[type=submit]:disabled'),
  'keys: editor': byKeys('file-editor', '[contenteditable=true]', ['x'], 'button:enabled:text("Save")'),
  'keys: sorting': byKeys('data-table', 'th button', ['Enter', 'Enter'], '[aria-sort=descending]'),
  'keys: long list': byKeys('virtual-list', '[data-stage] [tabindex="0"]', ['PageDown', 'PageDown'], 'text="Row 22"'),
  'keys: commands': byKeys('command-dialog', 'input', ['s', 'e'], '[data-highlighted]:has-text("Settings")'),
  'keys: toast': byKeys(
    'toasts',
    'text=With Action',
    ['Enter', 'F6', 'Tab', 'Tab', 'Enter'],
    'body:not(:has-text("Session deleted")) >> text=Restored!',
  ),

  'finger: switch': byTaps('fields', '[role=switch]', 'label:has-text("Notifications") [aria-checked=false]'),
  'finger: tabs': byTaps('bars', 'text=Guide', 'text=How an agent'),
  'finger: select': byTaps('select', '[role=combobox]', 'text=Explore', 'button:has-text("Explore")', 'text=Careful'),
  'finger: filterable select': byTaps(
    'filterable-select',
    '[aria-label=Sources]',
    'text=Notion',
    '[aria-selected=true]:has-text("Notion")',
  ),
  'finger: model': byTaps('model-select', 'button', '[role=menuitemradio]'),
  'finger: calendar': byTaps('calendar', '[data-day="2026-03-19"] button', '[data-day="2026-03-19"][data-selected]'),
  'finger: submenu': byTaps('menus', '[data-header-menu]', '[role=menuitem]:text("More")', 'text=/New Chat/i'),
  'finger: bottom drawer': drawer(),
  'finger: top drawer': drawer('Drawer from the top'),
  'finger: left drawer': drawer('Drawer from the left'),
  'finger: right drawer': drawer('Drawer from the right'),
  'finger: long press': {
    id: 'menus',
    // The wait runs while the finger is still down, so the menu must open from the hold itself and
    // not from lifting the finger.
    work: (stage) => stage.touch(stage.page.getByText('Right-click'), () => item(stage.page, 'Share').waitFor()),
  },
  'finger: panels': {
    id: 'resizable-panels',
    work: (stage) => assertFollowsFinger(stage, stage.page.getByRole('separator')),
  },
  'finger: column': {
    id: 'data-table',
    work: (stage) => assertFollowsFinger(stage, stage.page.locator('th > [aria-hidden]').first()),
  },
  'finger: colour': {
    id: 'color-picker',
    async work(stage) {
      await stage.page.getByRole('button').tap();
      // Moves on both axes, so the slider changes whether it follows the one or the other.
      await stage.swipe(stage.page.getByRole('slider').first(), 40, 30);
      // The swatch of the first colour is no longer pressed once the colour has changed; which
      // colour came out doesn't matter.
      await stage.page.locator('[aria-label="#10b981"][aria-pressed=false]').waitFor();
    },
  },
  'finger: long list': {
    id: 'virtual-list',
    async work(stage) {
      // A finger that moves up by 300 pixels scrolls the list down. `exact` is needed because "Row
      // 7" is also part of "Row 70".
      await stage.swipe(stage.page.getByText('Row 7', { exact: true }), 0, -300);
      await stage.page.getByText('Row 21', { exact: true }).waitFor();
    },
  },
  'finger: toast': {
    id: 'toasts',
    async work(stage) {
      await button(stage.page, 'Loading').tap();
      const toast = stage.page.locator('[data-slot=toast]', { hasText: 'Please wait' });
      await stage.swipe(toast, 150, 0);
      // Detached is stricter than hidden: the toast must leave the document, not just slide out of
      // sight.
      await toast.waitFor({ state: 'detached' });
    },
  },
};
