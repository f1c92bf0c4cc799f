import assert from 'node:assert/strict';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { findBarriers } from '@velto/test-kit/accessibility';
import { GESTURES } from '../lib/controls/gestures.ts';
import { openPlayground, type Stage } from '../lib/controls/stage.ts';

const CATEGORIES = ['Controls', 'Pickers', 'Dialogs and Menus', 'Tables and Lists', 'Toast Messages'];
const ZOOMS = [1, 1.5];
const PICTURES = join(import.meta.dirname, '../../.cache/controls');

/** Says them at once: the whole trial takes minutes. */
function tell(where: string, faults: string[]): string[] {
  const lines = faults.map((fault) => `${where}: ${fault}`);
  for (const line of lines) console.log(`  ${line}`);
  return lines;
}

/** Each variant of each control, with a picture for a person to look at. */
async function lookAtAll(stage: Stage, scheme: string): Promise<string[]> {
  const faults: string[] = [];
  for (const request of await stage.list(CATEGORIES)) {
    for (const zoom of ZOOMS) {
      const name = [request.id, request.variant ?? 'default', scheme, zoom].join('_').replaceAll(' ', '-');
      await stage.show({ ...request, zoom });
      await stage.page.screenshot({ path: join(PICTURES, `${name}.png`), animations: 'disabled' });
      const barriers = zoom === 1 ? await findBarriers(stage.page) : [];
      faults.push(...tell(name, [...barriers, ...(await stage.findCutPopups())]));
    }
  }
  return faults;
}

async function workAll(stage: Stage, scheme: string, zoom: number): Promise<string[]> {
  const faults: string[] = [];
  for (const [name, { work, ...request }] of Object.entries(GESTURES)) {
    await stage.show({ ...request, zoom });
    const failures = await work(stage).then(
      () => [],
      (failure: Error) => [failure.message],
    );
    faults.push(...tell(`${name} at ${zoom}`, [...failures, ...(await stage.findCutPopups())]));
    await stage.page.screenshot({ path: join(PICTURES, `worked_${name.replaceAll(/\W+/g, '-')}_${scheme}.png`) });
    // A question that is left open would outlive its entry, and the first Escape may raise one.
    await stage.press('Escape', 'Escape');
  }
  return faults;
}

/** The playground's controls, light and dark, at both sizes, worked by keys and by a finger. */
export default async function run(): Promise<string[]> {
  mkdirSync(PICTURES, { recursive: true });
  await using playground = await openPlayground();
  const faults = await Promise.all([
    playground.openStage({ colorScheme: 'light' }).then((stage) => lookAtAll(stage, 'light')),
    playground.openStage({ colorScheme: 'dark' }).then((stage) => lookAtAll(stage, 'dark')),
    playground.openStage({ colorScheme: 'light', hasTouch: true }).then((stage) => workAll(stage, 'light', 1)),
    playground.openStage({ colorScheme: 'dark', hasTouch: true }).then((stage) => workAll(stage, 'dark', 1.5)),
  ]);
  assert.equal([...faults.flat(), ...tell('page', playground.errors)].length, 0, 'faults were found');
  return [`${Object.keys(GESTURES).length} gestures at two sizes; the pictures are in ${PICTURES}`];
}
