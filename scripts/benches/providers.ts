/*
 * Starts five chats of each of two providers together and compares the wait for the first text and
 * the added memory with the bare libraries. Each way of talking is wrapped as a `Speaker`, so
 * `measure` runs unchanged on both sides. The bare side goes first and is closed before ours
 * starts, and both sides use the same two fake servers, which are disposed only after the second
 * measurement.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { BaseAgent } from '@velto/shared/agent/base-agent';
import { makeTestHome, type TestHome } from '@velto/test-kit/test-home';
import { median } from '../lib/measuring/median.ts';
import { megabytesOf } from '../lib/measuring/process-family.ts';
import { type Speaker, speakAlone } from '../lib/measuring/speak-alone.ts';

const CHATS_EACH = 5;
const ENDING_MS = 3000;

function speakThrough(agent: BaseAgent): Speaker {
  return {
    async talk(message, onFirstText) {
      // The loop runs to the end of the answer and reports every piece; `measure` keeps the first
      // time only.
      for await (const { type } of agent.chat(message)) if (type === 'text_delta') onFirstText();
    },
    close: () => agent.destroy(),
  };
}

function speakThroughBareLibrary({ env, path: cwd }: TestHome, url: string): Speaker {
  let child: ReturnType<typeof spawn> | undefined;
  return {
    async talk(_message, onFirstText) {
      child = spawn(process.execPath, [join(import.meta.dirname, '../lib/programs/bare-coding-agent.js'), url], {
        env,
        cwd,
      });
      // The first output of the process counts as its first text, so its start is part of the
      // time. Silence for 60 seconds rejects. The process is left running, so that it is still
      // there when the memory is read.
      await once(child.stdout!, 'data', { signal: AbortSignal.timeout(60_000) });
      onFirstText();
    },
    close: () => void child?.kill(),
  };
}

/** All start at the same moment; the first half are Claude's. */
async function measure(claude: () => Speaker, coding: () => Speaker) {
  // What this process and the fixtures already use is subtracted later, which leaves the share of
  // the ten chats.
  const before = megabytesOf(process.pid);
  const speakers = [claude, coding].flatMap((create) => Array.from({ length: CHATS_EACH }, create));
  const start = performance.now();
  const times = await Promise.all(
    speakers.map(async (speaker) => {
      let time = 0;
      // All ten share one start time, so a chat that has to wait for the others shows that wait.
      await speaker.talk('Hello', () => void (time ||= performance.now() - start));
      // A time of 0 would otherwise pull the median down unnoticed. One silent chat therefore ends
      // the whole bench.
      if (!time) throw new Error('A chat got no answer');
      return time;
    }),
  );
  const megabytes = megabytesOf(process.pid) - before;
  for (const speaker of speakers) speaker.close();
  // Closed processes get three seconds to end, or they could still count in the next measurement's
  // first memory reading.
  await wait(ENDING_MS);
  // `Promise.all` keeps the order of the speakers, whichever answers first, so indexes 0 to 4 are
  // Claude's and 5 to 9 the others'.
  return { claude: median(times.slice(0, CHATS_EACH)), coding: median(times.slice(CHATS_EACH)), megabytes };
}

const compare = (name: string, unit: string, ours: number, raw: number) =>
  `${name}: ${ours.toFixed(0)} ${unit}, ${(ours / raw).toFixed(2)} times the bare libraries (${raw.toFixed(0)} ${unit})`;

/** Ten new chats of two providers at once, beside the two libraries used alone. */
export default async function run(): Promise<string[]> {
  const home = makeTestHome();
  home.enter();
  try {
    // Loaded only now, since the configuration folder is fixed at the first import.
    const claude = await (await import('@velto/shared/agent/claude/claude-fixture')).startClaudeFixture();
    const pi = await (await import('@velto/shared/agent/pi/pi-fixture')).startPiFixture();
    let chat = 0;
    const raw = await measure(
      () => speakAlone(home, claude.fake.url),
      () => speakThroughBareLibrary(home, pi.fake.url),
    );
    // The shared counter keeps the ids apart across providers: `chat-0` to `chat-4` here, `chat-5`
    // to `chat-9` for the second.
    const own = await measure(
      () => speakThrough(claude.createAgent({}, { id: `chat-${chat++}` })),
      () => speakThrough(pi.createAgent({ id: `chat-${chat++}` })),
    );
    await Promise.all([claude.dispose(), pi.dispose()]);
    return [
      compare('ten chats at once, first text of Claude', 'ms', own.claude, raw.claude),
      compare('ten chats at once, first text of the coding agent', 'ms', own.coding, raw.coding),
      compare('memory of the ten', 'MB', own.megabytes, raw.megabytes),
    ];
  } finally {
    home.dispose();
  }
}
