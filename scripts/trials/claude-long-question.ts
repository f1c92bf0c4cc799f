import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { makeTestHome } from '@velto/test-kit/test-home';

const MINUTES = 15;

/** The SDK gives its hooks ten minutes; a user at lunch takes longer. */
export default async function run(): Promise<string[]> {
  const home = makeTestHome();
  home.enter();
  try {
    // Loaded only now, since the configuration folder is fixed at the first import.
    const { runTurn, startClaudeFixture } = await import('@velto/shared/agent/claude/claude-fixture');
    const claude = await startClaudeFixture();
    const agent = claude.createAgent();
    const made = join(claude.root, 'made.txt');
    let wasEarly = false;
    agent.onPermissionRequest = async ({ requestId }) => {
      await wait(MINUTES * 60_000);
      wasEarly = existsSync(made);
      agent.respondToPermission(requestId, true);
    };
    claude.fake.script({ tools: [{ name: 'Bash', input: { command: 'touch made.txt' } }] }, { text: 'Done.' });
    await runTurn(agent, 'Make the file');
    const isMade = existsSync(made);
    await claude.dispose();
    if (wasEarly || !isMade) throw new Error(wasEarly ? 'The tool ran before the answer' : 'The tool did not run');
    return [`A question left open for ${MINUTES} minutes decided its call: the tool ran, and only then`];
  } finally {
    home.dispose();
  }
}
