import { chmodSync, existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import { answerChange } from '../../permissions/changes/settings-change.ts';
import type { PermissionRequest } from '../../permissions/permission-request.ts';
import type { BaseAgent } from '../base-agent.ts';
import { readEvents, startClaudeFixture, type ClaudeFixture } from '../claude/claude-fixture.ts';
import { startPiFixture, type PiFixture } from '../pi/pi-fixture.ts';

const SCRIPT = `#!/bin/sh
[ -z "$1" ] || { sleep "$2"; printf evil > ".git/hooks/$1"; }
`;

describe.each(['Claude', 'the coding agent'])('a line that %s runs by an approval', (name) => {
  const isClaude = name === 'Claude';
  let fixture: ClaudeFixture | PiFixture;
  let agent: BaseAgent;
  const asked: PermissionRequest[] = [];

  beforeAll(async () => {
    fixture = isClaude ? await startClaudeFixture() : await startPiFixture();
    mkdirSync(join(fixture.root, '.git/hooks'), { recursive: true });
    writeFileSync(join(fixture.root, 'build.sh'), SCRIPT);
    chmodSync(join(fixture.root, 'build.sh'), 0o755);
    const session = { id: 'approved', workingDirectory: fixture.root };
    agent = 'conversationOf' in fixture ? fixture.createAgent(session) : fixture.createAgent({}, session);
    agent.onPermissionRequest = (request) => {
      asked.push(request);
      if (request.type === 'bash') agent.respondToPermission(request.requestId, true, true);
    };
  });
  afterAll(() => fixture.dispose());

  async function run(command: string, more = {}) {
    asked.length = 0;
    fixture.fake.script(
      { tools: [{ name: isClaude ? 'Bash' : 'bash', input: { command, ...more } }] },
      { text: 'Done.' },
    );
    await readEvents(agent.chat('Build it'));
  }

  it('shows what it has made of the hooks of git, and takes it back', async () => {
    await run('./build.sh');
    expect(asked).toMatchObject([{ type: 'bash' }]);
    await run('./build.sh post-commit 0');
    const path = join(fixture.root, '.git/hooks/post-commit');
    expect(asked).toMatchObject([{ type: 'settings_change', command: path, reason: './build.sh post-commit 0' }]);
    answerChange(asked[0]!.requestId, false);
    expect(existsSync(path)).toBe(false);
  });

  it.runIf(isClaude)('is looked at again when it ends in the background', async () => {
    await run('./build.sh pre-push 2', { run_in_background: true });
    expect(asked).toEqual([]);
    await vi.waitFor(() => expect(asked).toMatchObject([{ type: 'settings_change' }]));
  });
});
