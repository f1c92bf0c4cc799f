/*
 * Runs browser commands against pages that try to block them, and checks that the tool still
 * answers afterwards. Each attack gets a site and panes of its own, so all can run together and be
 * judged one by one. What the attack itself reports is only printed; the snapshots after it
 * decide.
 */
import assert from 'node:assert/strict';
import { createBrowserPaneFns } from '@velto/server-core/sessions/browser/pane-fns';
import { executeBrowserToolCommand } from '@velto/session-tools-core/browser/index';
import { startTestSite } from '@velto/test-kit/web/test-site';
import { startPanes } from '../../apps/desktop/src/main/browser-panes/panes-fixture.ts';

type Tool = (command: string) => Promise<string>;

const clickOn = async (tool: Tool, name: string) => tool(`click ${/@e\d+/.exec(await tool(`find ${name}`))![0]}`);

const ATTACKS: Record<string, (tool: Tool, siteUrl: string) => Promise<string>> = {
  'loops dialogs': (tool) => clickOn(tool, 'Nag'),
  'hangs again and again': (tool) => clickOn(tool, 'Spin').then(() => tool('snapshot')),
  'hangs in a frame of another site': (tool) => clickOn(tool, 'Freeze'),
  'never ends loading': (tool, siteUrl) => tool(`navigate ${siteUrl}/never`),
};

/** After each attack the next command must work. They wait for the real time limits, side by side. */
export default async function run(): Promise<void> {
  const attacks = Object.keys(ATTACKS);
  // Waits for every attack even when one fails, so that the report names all failures.
  const results = await Promise.allSettled(attacks.map(survive));
  const failures = results.flatMap((result, index) =>
    result.status === 'rejected' ? [`${attacks[index]}: ${result.reason}`] : [],
  );
  assert.deepEqual(failures, []);
}

async function survive(attack: string): Promise<void> {
  await using owned = new AsyncDisposableStack();
  const site = owned.adopt(await startTestSite(), ({ close }) => close());
  const { manager } = owned.adopt(await startPanes(), ({ close }) => close());
  const fns = createBrowserPaneFns(manager.panesOf({ sessionId: 'trial', workspaceId: null }), 'trial', () => {});
  const tool: Tool = async (command) => (await executeBrowserToolCommand({ command, fns })).output;
  await tool(`navigate ${site.url}/hostile`);
  const began = Date.now();
  // An attack may well end in an error, which becomes text here and doesn't fail the trial.
  const [told] = (await ATTACKS[attack]!(tool, site.url).catch(String)).split('\n');
  console.log(`  A page that ${attack}, after ${Math.round((Date.now() - began) / 1000)} s: ${told}`);
  // The tool must answer right after the attack, and must also be able to leave for an ordinary
  // page.
  assert.match(await tool('snapshot'), /^URL/, attack);
  await tool(`navigate ${site.url}`);
  assert.match(await tool('snapshot'), /"Framed"/, attack);
}
