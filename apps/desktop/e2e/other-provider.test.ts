/*
 * Covers streaming, stopping, edits with permission, steering and restarts against a model that
 * speaks the OpenAI protocol. Replies are queued before the message or the restart that calls for
 * them. What the early tests leave in the chat, such as the herons and the allowed edit, is looked
 * for again after the last restart.
 */
import { globSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { answerPermission, button, said, send, setUpDesktop, turnEnded } from './support/index.ts';

// One chat on an OpenAI-compatible connection; each step goes on where the one before it ended.
const desktop = setUpDesktop({ protocol: 'openai' });

/**
 * The text of the stored sessions of all workspaces in one string. It is empty while no file
 * exists, so a poll on it simply goes on.
 */
function storedSessions(): string {
  const files = globSync(join(desktop.home.configDir, 'workspaces/*/sessions/*/session.jsonl'));
  return files.map((file) => readFileSync(file, 'utf8')).join('');
}

test('an answer streams; stopped, a message sent at once gets a whole answer', async () => {
  // The stall keeps the answer unfinished, so that there is still something to stop.
  desktop.answer({ text: 'Counting: one, two, three, four, five', stallAfter: 3 });
  await send(desktop.page, 'Count the herons');
  await said(desktop.page, 'Counting: one').waitFor();
  await button(desktop.page, 'Stop').click();
  // Sent without waiting for the stopped turn to wind up, which is the case under test.
  await desktop.chat('Enough', 'Right, I stopped.');
});

test.each([
  ['Deny', 'The old plan'],
  ['Allow', 'The new plan'],
] as const)('after "%s" the file holds "%s"', async (answer, content) => {
  const path = join(desktop.home.path, 'plan.txt');
  // Written afresh for both cases. Denied, the text stays; allowed, 'old' becomes 'new' and the
  // file reads 'The new plan'.
  writeFileSync(path, 'The old plan');
  const edit = { name: 'edit', input: { path, edits: [{ oldText: 'old', newText: 'new' }] } };
  desktop.answer({ tools: [edit] }, { text: `You said: ${answer}.` });
  await send(desktop.page, 'Change the plan');
  await answerPermission(desktop.page, answer);
  await said(desktop.page, `You said: ${answer}.`).waitFor();
  await turnEnded(desktop.page);
  expect(readFileSync(path, 'utf8')).toBe(content);
});

test('the denied change does not read as a failure', async () => {
  await said(desktop.page, 'not allowed').waitFor();
});

test('the card shows every edit that would be made, and no other', async () => {
  const path = join(desktop.home.path, 'plan.txt');
  // The edits come as a JSON string instead of a list, and one more pair stands beside them. The
  // card has to show both, 'Foremost' and 'Unlisted', while fields this tool does not act on must
  // not appear as changes.
  const edits = JSON.stringify([{ oldText: 'The', newText: 'Foremost' }]);
  const decoys = { changes: [{ path, diff: '+Decoy' }], old_string: 'The', new_string: 'Decoy' };
  const input = { path, edits, oldText: 'plan', newText: 'Unlisted', ...decoys };
  desktop.answer({ tools: [{ name: 'edit', input }] }, { text: 'Left alone.' });
  await send(desktop.page, 'Change it again');
  const card = desktop.page.getByRole('region', { name: /permission/i });
  for (const text of ['Foremost', 'Unlisted']) await card.getByText(text).first().waitFor();
  // Counts once, which is enough because both real edits are already on the card.
  expect(await card.getByText('Decoy').count()).toBe(0);
  await answerPermission(desktop.page, 'Deny');
  await said(desktop.page, 'Left alone.').waitFor();
  await turnEnded(desktop.page);
});

test('a message that was steered into an answer is answered after a quit', async () => {
  desktop.answer({ text: 'Thinking aloud, on and on and on', stallAfter: 3 });
  await send(desktop.page, 'Think aloud');
  await said(desktop.page, 'Thinking aloud').waitFor();
  await send(desktop.page, 'Mind the cranes');
  // The message has to be on disk before the restart, or there would be nothing to take up again.
  await expect.poll(storedSessions).toContain('Mind the cranes');
  // Counts how often the message stands in the conversation: one occurrence splits the text into
  // two pieces, and 2 - 1 is 1. A message delivered twice would give 2. The reply is queued before
  // the restart, because the application answers without being asked again.
  desktop.answer((conversation) => ({ text: `Cranes minded: ${conversation.split('Mind the cranes').length - 1}` }));
  await desktop.restart();
  await said(desktop.page, 'Cranes minded: 1').waitFor();
  await turnEnded(desktop.page);
});

test('after a restart the conversation goes on', async () => {
  await said(desktop.page, 'You said: Allow.').waitFor();
  await desktop.chat('Do you remember?', 'Yes, I remember.');
  // Takes the latest request that offered tools and passes over those without. The herons and a
  // message of the role 'tool' show that both words and tool results outlived the restart.
  const { messages } = desktop.model.requests.findLast(({ body }) => body.tools)!.body;
  expect(JSON.stringify(messages)).toContain('Count the herons');
  expect(messages).toContainEqual(expect.objectContaining({ role: 'tool' }));
});
