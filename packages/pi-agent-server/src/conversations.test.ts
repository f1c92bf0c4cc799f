/*
 * Checks that a conversation loses no entry when a write fails halfway. Each case makes one write
 * fail, says something more, then opens the conversation again by its session id and expects all
 * texts, once each and in order.
 */
import { appendFileSync } from 'node:fs';
import type { SessionManager } from '@earendil-works/pi-coding-agent';
import { makeTestHome } from '@velto/test-kit/test-home';
import { afterAll, expect, test, vi } from 'vitest';
import { openConversation } from './conversations.ts';

const home = makeTestHome();
afterAll(() => home.dispose());

const open = (id: string, sdkSessionId?: string) =>
  openConversation({
    cwd: home.path,
    sessionPath: `${home.path}/${id}`,
    sdkSessionId,
  } as Parameters<typeof openConversation>[0]);

const say = (conversation: SessionManager, content: string) =>
  conversation.appendMessage({ role: 'user', content, timestamp: 0 });

/** Leaves a part of its line in the file. */
function sayOnFullDrive(conversation: SessionManager): void {
  let isFull = true;
  // Called while the entry is turned into JSON, so the first attempt leaves half a line and
  // throws, and later ones give the plain message.
  const toJSON = () => {
    if (!isFull) return { ...message, toJSON: undefined };
    isFull = false;
    appendFileSync(conversation.getSessionFile()!, '{"type":"mess');
    throw new Error('No space left');
  };
  const message = { role: 'user' as const, content: 'cut', timestamp: 0 };
  conversation.appendMessage(Object.assign(message, { toJSON }));
}

test.each([['begins'], ['goes on', 'before']])(
  'a conversation that %s on a full drive is whole later',
  (id, ...said) => {
    const conversation = open(id);
    for (const text of said) say(conversation, text);
    vi.spyOn(console, 'error').mockReturnValue();
    sayOnFullDrive(conversation);
    // Nothing retries 'cut' by itself: this entry gets it written too.
    say(conversation, 'after');
    const { messages } = open(id, conversation.getSessionId()).buildSessionContext();
    expect(messages).toMatchObject([...said, 'cut', 'after'].map((content) => ({ content })));
  },
);
