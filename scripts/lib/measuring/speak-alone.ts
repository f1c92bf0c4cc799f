/*
 * Holds a conversation with the agent SDK directly, so that it can be timed without the
 * application. One query lives as long as the speaker: each `talk` pushes a user message into its
 * input stream and reads the shared output up to that turn's result. Turns must therefore follow
 * one another, as two at once would take each other's messages.
 */
import { query } from '@anthropic-ai/claude-agent-sdk';
import { createPushableInputStream } from '@velto/shared/agent/claude/process/pushable-stream';
import type { TestHome } from '@velto/test-kit/test-home';

/** One conversation. `talk` reports the first text and resolves when the turn is over. */
export interface Speaker {
  talk(message: string, onFirstText: () => void): Promise<unknown>;
  close(): void;
}

/** The vendor's SDK without anything of ours around it. */
export function speakAlone(home: TestHome, baseUrl: string): Speaker {
  const input = createPushableInputStream();
  const abortController = new AbortController();
  // Without partial messages no stream_event would arrive, and `onFirstText` would never be
  // called.
  const messages = query({
    prompt: input.stream as Parameters<typeof query>[0]['prompt'],
    options: {
      env: { ...home.env, ANTHROPIC_API_KEY: 'test-key', ANTHROPIC_BASE_URL: baseUrl },
      cwd: home.path,
      abortController,
      includePartialMessages: true,
      settingSources: [],
      permissionMode: 'default',
    },
  });
  return {
    async talk(content, onFirstText) {
      input.push({ type: 'user', message: { role: 'user', content }, parent_tool_use_id: null, session_id: '' });
      // Read by hand, because leaving a `for await` loop would close the generator and the next
      // `talk` would find it ended.
      for (;;) {
        const { value, done } = await messages.next();
        if (done || value.type === 'result') return;
        if (value.type === 'stream_event' && value.event.type === 'content_block_delta') onFirstText();
      }
    },
    close: () => abortController.abort(),
  };
}
