/*
 * Puts the same calls to Pi's gate and to Claude's hook and expects the same verdict from both.
 * One session and one host serve all the tests, which set the permission mode they need on the
 * session. The host has no handler for permission questions, so a call that would need the user's
 * answer counts as refused.
 */
import { join } from 'node:path';
import { canIsolateScripts } from '@velto/session-tools-core/runtime/filesystem-isolation';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { readTable } from '../../../permissions/commands/shipped-rules/read-table.ts';
import { decideToolCall as decideForClaude } from '../../claude/tools/tool-hook.ts';
import type { PreToolUseInput } from '../../claude/sdk-types.ts';
import { PrerequisiteManager } from '../../managers/prerequisite-manager.ts';
import { SourceManager } from '../../managers/source-manager.ts';
import { makeSessionFixture, type SessionFixture } from '../../pre-tool-use/fixture.ts';
import { PermissionBridge } from '../../tool-gate/permission-bridge.ts';
import type { ToolInput } from '../protocol.ts';
import { KnownFiles } from './known-files.ts';
import { decideToolCall, type GateHost } from './tool-gate.ts';

let session: SessionFixture;
let host: GateHost;

beforeAll(() => {
  session = makeSessionFixture();
  const { root, permissionManager } = session;
  const debug = () => undefined;
  host = {
    sessionId: root,
    session: undefined,
    workspace: { id: 'ws', rootPath: root },
    workingDirectory: root,
    sourceManager: new SourceManager({}),
    permissionManager,
    prerequisiteManager: new PrerequisiteManager(root, debug),
    permissions: new PermissionBridge({ permissionManager, getHandler: () => undefined, debug }),
    automations: undefined,
    onSourceActivationRequest: undefined,
    signal: new AbortController().signal,
    emitAutomationEvent: async () => undefined,
    onSourceActivated: debug,
    knownFiles: new KnownFiles(),
    // Gives the three outcomes that the test of documents needs: an error whose message must reach
    // the model, the path of a text copy, as "report.pdf.md" for "report.pdf", and nothing for a
    // plain file.
    onFileRead: async (path) => {
      if (path.includes('locked')) throw new Error('No password given');
      return /\.(pdf|docx)$/.test(path) ? `${path}.md` : undefined;
    },
    debug,
  };
});
afterAll(() => session.dispose());

/** The tables are long. */
const TABLE = { timeout: 120_000 };

/**
 * A modified call runs too. Pi's gate answers so for a permitted file tool, because it has
 * resolved the path.
 */
const piRuns = async (toolName: string, input: ToolInput) =>
  (await decideToolCall({ toolName, input }, host)).action !== 'block';
/**
 * Claude's hook refuses by an answer with a "decision" in it, so its absence means that the call
 * runs.
 */
const claudeRuns = async (tool_name: string, tool_input: ToolInput) =>
  !('decision' in (await decideForClaude({ tool_name, tool_input, tool_use_id: 'id' } as PreToolUseInput, host)));

test.runIf(canIsolateScripts()).each(['allowed', 'refused'] as const)(
  'Explore decides the %s commands alike under both names',
  TABLE,
  async (table) => {
    session.setMode('safe');
    for (const command of readTable(table)) {
      const runs = table === 'allowed';
      const decisions = [await claudeRuns('Bash', { command }), await piRuns('bash', { command })];
      // The two verdicts are compared as a pair, Claude's first, so a failure shows which side
      // departs, and the message names the command.
      expect(decisions, command).toEqual([runs, runs]);
    }
  },
);

test('an approval does not reach the rules of the workspace from the folder in which a chat works', async () => {
  session.setMode('ask');
  // By its name alone the command would now be allowed in both cases, so the difference has to
  // come from the path.
  session.permissionManager.whitelistCommand('touch');
  // Two folders up from here is the root, so "../../permissions.json" names the file with the
  // workspace's rules.
  const cwd = join(session.root, 'sessions/one');
  for (const [command, runs] of [
    ['touch note', true],
    ['touch ../../permissions.json', false],
  ] as const) {
    // Claude's hook learns the folder from the call itself, Pi's gate from the working directory
    // of the host.
    const call = { tool_name: 'Bash', tool_input: { command }, tool_use_id: 'id', cwd } as PreToolUseInput;
    const byPi = await decideToolCall({ toolName: 'bash', input: { command } }, { ...host, workingDirectory: cwd });
    expect([!('decision' in (await decideForClaude(call, host))), byPi.action !== 'block'], command).toEqual([
      runs,
      runs,
    ]);
  }
});

// The offset has to survive the change of path. No mode is set, as reading runs in all three
// modes.
test.each([
  ['report.pdf', { action: 'modify', input: { path: expect.stringMatching(/report\.pdf\.md$/), offset: 9 } }],
  ['locked.docx', { action: 'block', reason: expect.stringContaining('No password given') }],
  ['notes.txt', { action: 'modify', input: { path: expect.stringMatching(/notes\.txt$/), offset: 9 } }],
])('of a document the text is read: %s', async (path, decision) => {
  expect(await decideToolCall({ toolName: 'read', input: { path, offset: 9 } }, host)).toMatchObject(decision);
});

test.each(['safe', 'ask', 'allow-all'] as const)('file tools are decided alike in %s', async (mode) => {
  session.setMode(mode);
  // Nothing here writes the file. A missing one counts as known to Write, and Edit's look at the
  // encoding lets it pass, so in allow-all neither check stands in the way.
  const path = join(session.root, 'file.txt');
  for (const name of ['Read', 'Grep', 'Write', 'Edit']) {
    // In "safe" and "ask" the two writing tools are refused, in the latter because nobody answers
    // the question.
    const runs = mode === 'allow-all' || name === 'Read' || name === 'Grep';
    // Pi's tools have lower-case names and take "path" where Claude's take "file_path".
    const decisions = [await claudeRuns(name, { file_path: path }), await piRuns(name.toLowerCase(), { path })];
    expect(decisions, name).toEqual([runs, runs]);
  }
  // Refused in allow-all as well, so this doesn't hang on the permission mode.
  expect(await piRuns('powershell', { command: 'ls' })).toBe(false);
});
