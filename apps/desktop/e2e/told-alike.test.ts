import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { button, composer, setUpDesktop } from './support/index.ts';

const desktop = setUpDesktop();

const NODES = [
  { id: 'draft', title: 'Draft', prompt: 'Draft it', replicas: 2 },
  { id: 'join', title: 'Join', kind: 'aggregate', depends_on: ['draft'] },
  { id: 'never', title: 'Never', prompt: 'Never', depends_on: ['draft'], when: '${nodes.draft.output} == x' },
  { id: 'send', title: 'Send', prompt: 'Send it', depends_on: ['join'] },
];

async function call<T>(method: string, ...args: unknown[]): Promise<T> {
  const [workspace] = await desktop.page.evaluate<{ id: string }[]>('desktopAPI.getWorkspaces()');
  return desktop.page.evaluate<T>(`desktopAPI.${method}(...${JSON.stringify([workspace!.id, ...args])})`);
}

/** Settles when the model is asked: a run that is stopped before that would leave the answer to the next. */
function answerWithoutEnd(): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>();
  desktop.answer(() => {
    resolve();
    return { text: 'This begins and never ends', stallAfter: 1 };
  });
  return promise;
}

const go = (page: Page, route: string) =>
  page.evaluate(`dispatchEvent(new CustomEvent('velto-agent-navigate', { detail: { route: '${route}' } }))`);
const tile = (page: Page) => page.getByRole('article', { name: 'letter', exact: true });

/** A window, and one as wide as a phone. */
async function openTwo(route: string): Promise<Page[]> {
  const { page, app } = desktop;
  if (app.windows().length < 2) await page.keyboard.press('Control+Shift+N');
  const phone = await app.window(1);
  await composer(phone).or(tile(phone)).first().waitFor();
  await phone.setViewportSize({ width: 390, height: 780 });
  for (const window of [page, phone]) await go(window, route);
  return [page, phone];
}

test('a window and a phone say of a task what its run says, in its tile and its details', async () => {
  const { page } = desktop;
  await page.getByRole('button', { name: /^Experience level/ }).click();
  await page.getByRole('menuitemradio').last().click();
  await call('createTask', {
    yaml: JSON.stringify({ id: 'letter', title: 'letter', goal: 'G', max_parallel: 1, nodes: NODES }),
  });
  const windows = await openTwo('board');
  const agreeOn = async (progress: string) => {
    for (const window of windows) await tile(window).getByText(progress, { exact: true }).waitFor();
  };
  desktop.answer({ text: 'one' }, { text: 'two' }, { text: 'Sent' }, { text: 'VERDICT: PASS' });
  await button(tile(page), 'Run').click();
  await agreeOn('4/4');
  desktop.answer({ text: 'one' }, { text: 'two' });
  const begun = answerWithoutEnd();
  await button(tile(page), 'Run').click();
  await agreeOn('3/4');
  for (const window of windows) await button(tile(window), 'Change status: Running').waitFor();
  for (const window of windows) await button(tile(window), 'letter').click();
  for (const window of windows) await window.getByRole('group', { name: 'Latest run' }).getByText('Running').waitFor();
  for (const window of windows) await button(window.getByRole('dialog'), 'Close').click();
  await button(tile(page), 'letter').click();
  await begun;
  await button(page, 'Stop').click();
  await page.getByRole('group', { name: 'Latest run' }).getByText('Cancelled').waitFor();
  await button(page.getByRole('dialog'), 'Close').click();
  await agreeOn('3/4');
});

test('the history of an automation shows how its flow runs and ends, and not that it was started', async () => {
  const steps = [{ id: 'a', prompt: 'Look it up' }];
  await call('saveFlow', { yaml: JSON.stringify({ id: 'news', title: 'News', description: '', steps }), isNew: true });
  await call('createAutomation', 'SchedulerTick', {
    id: 'daily',
    name: 'Daily',
    cron: '0 9 1 1 *',
    actions: [{ type: 'flow', flow: 'news' }],
  });
  const windows = await openTwo('automations');
  for (const window of windows) await window.getByRole('option', { name: /Daily/ }).click();
  const agreeOn = async (...states: string[]) => {
    for (const window of windows) {
      const marks = window.getByRole('list').getByRole('img');
      const names = () => marks.evaluateAll((all) => all.map((mark) => mark.getAttribute('aria-label')));
      await expect.poll(names).toEqual(states);
    }
  };
  desktop.answer({ status: 401 }, { status: 401 });
  await button(desktop.page, 'Run test').click();
  await agreeOn('Failed');
  const begun = answerWithoutEnd();
  await button(desktop.page, 'Run test').click();
  await agreeOn('Running', 'Failed');
  await begun;
  const [run] = await call<{ runId: string }[]>('listFlowRuns', 'news');
  await call('stopFlow', 'news', run!.runId);
  await agreeOn('Stopped', 'Failed');
  await button(desktop.page, 'Run test').click();
  await agreeOn('Completed', 'Stopped', 'Failed');
});
