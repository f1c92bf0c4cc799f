/*
 * Puts an agent through long and interrupted conversations with a scripted model, and throws when
 * a message is lost, doubled or answered wrongly. `converse` runs two checks in turn on one
 * fixture: a mixed conversation, judged by the history in the model's last request, then rounds of
 * stopping and sending, judged by the answers. `stall` brings a fixture of its own for a stream
 * that falls silent. What the model says next is state kept in `fake`, so it must be set before
 * the turn that needs it.
 */
import { startClaudeFixture, runTurn, ofType, type ClaudeFixture } from '@velto/shared/agent/claude/claude-fixture';
import type { ClaudeAgent } from '@velto/shared/agent/claude/claude-agent';
import { setPermissionMode } from '@velto/shared/permissions/mode-manager';
import type { PermissionMode } from '@velto/shared/permissions/mode-types';

const MODES: PermissionMode[] = ['allow-all', 'ask', 'safe'];

export async function converse(turns: number, stops: number): Promise<string[]> {
  const claude = await startClaudeFixture();
  try {
    // The elements are awaited from left to right, so the second check changes the model's replies
    // only after the first is through; awaiting here also keeps `finally` from disposing of the
    // fixture too early.
    return [await talk(claude, turns), await stopAndSend(claude, stops)];
  } finally {
    await claude.dispose();
  }
}

/** The model must have seen every message exactly once and in order. */
async function talk(claude: ClaudeFixture, turns: number): Promise<string> {
  let agent = connect(claude);
  const sent: string[] = [];
  for (let turn = 1; turn <= turns; turn++) {
    const message = `Message ${turn}.`;
    sent.push(message);
    // Three modes and four steps share no divisor, so twelve turns pair each mode with each step.
    // Turn 1 takes 'ask' with the two Bash calls, turn 4 'ask' with the plain answer.
    setPermissionMode('session', MODES[turn % MODES.length] as PermissionMode, { changedBy: 'user' });
    await STEPS[turn % STEPS.length]?.(claude, agent, message, sent);
    // Of 5 turns, the third is the last for the first agent; the history must survive the change
    // to the next one.
    if (turn === Math.ceil(turns / 2)) {
      agent.destroy();
      agent = connect(claude);
    }
  }
  // Makes one more request that carries the whole history. Its own text doesn't fit the pattern in
  // `messagesSeen`, so it isn't counted.
  await runTurn(agent, 'The end.');
  const seen = messagesSeen(claude);
  const missed = sent.filter((message, index) => seen[index] !== message);
  // A message repeated at the very end leaves each index matching; only the lengths give it away.
  if (missed.length > 0 || seen.length !== sent.length) {
    throw new Error(`Sent ${sent.length} messages, the model saw ${seen.length}; first difference at "${missed[0]}"`);
  }
  agent.destroy();
  return `${turns} turns with tools, steering, stops, changes of mode and a restart: ${sent.length} messages seen once, in order`;
}

type Step = (claude: ClaudeFixture, agent: ClaudeAgent, message: string, sent: string[]) => Promise<void>;

const STEPS: Step[] = [
  async (claude, agent, message) => {
    claude.fake.script({ text: 'An answer.' });
    await runTurn(agent, message);
  },
  async (claude, agent, message) => {
    const command = (text: string) => ({ name: 'Bash', input: { command: `echo ${text}` } });
    claude.fake.script({ tools: [command('a'), command('b')] }, { text: 'Both ran.' });
    await runTurn(agent, message);
  },
  async (claude, agent, message, sent) => {
    const steering = `Steering after ${message}`;
    claude.fake.script(
      { text: 'Looking', tools: [{ name: 'Bash', input: { command: 'pwd' } }], pace: 2 },
      { text: 'Steered.' },
    );
    let isSent = false;
    const events = await runTurn(agent, message, (event) => {
      // A redirect that was refused is tried again at the next piece of text, an accepted one
      // never.
      if (event.type === 'text_delta' && !isSent) isSent = agent.redirect(steering);
    });
    sent.push(steering);
    // Steering that came too late for its turn is sent as a message of its own, so it still
    // follows its message in the history.
    for (const undelivered of ofType(events, 'steer_undelivered')) await runTurn(agent, undelivered.message);
  },
  async (claude, agent, message) => {
    claude.fake.script({ text: 'This is being stopped. '.repeat(10), pace: 5 });
    await runTurn(agent, message, (event) => {
      if (event.type === 'text_delta') agent.forceAbort();
    });
  },
];

function connect(claude: ClaudeFixture): ClaudeAgent {
  const agent = claude.createAgent();
  // In a mode that asks, a tool call would otherwise wait for an answer that nobody gives.
  agent.onPermissionRequest = ({ requestId }) => agent.respondToPermission(requestId, true);
  return agent;
}

function messagesSeen({ fake }: ClaudeFixture): string[] {
  const texts = JSON.stringify(fake.requests.at(-1)?.body.messages);
  // Matching the steering text as a whole keeps the "Message 2." inside it from counting as a
  // second sight of that message.
  return texts.match(/Steering after Message \d+\.|Message \d+\./g) ?? [];
}

async function stopAndSend(claude: ClaudeFixture, times: number): Promise<string> {
  const agent = claude.createAgent({}, { id: 'stops' });
  for (let time = 1; time <= times; time++) {
    claude.fake.respond(({ body }) => ({ text: lastUserText(body.messages), pace: 3 }));
    // From "before the process has read the message" to "in the middle of the answer".
    const stopped = runTurn(agent, `Stop ${time}`, ({ type }) => void (type === 'text_delta' && agent.forceAbort()));
    // Even rounds may stop before any text has come: after 6 ms in round 2, after 12 ms in round
    // 4.
    const early = time % 2 === 0 ? setTimeout(() => agent.forceAbort(), time * 3) : undefined;
    await stopped;
    // A timer still pending would abort the "Send" turn that comes next.
    clearTimeout(early);
    const answers = ofType(await runTurn(agent, `Send ${time}`), 'text_complete').map(({ text }) => text);
    if (answers.join() !== `Answer to Send ${time}`)
      throw new Error(`Round ${time} was answered with "${answers.join()}"`);
  }
  agent.destroy();
  return `${times} times stop and send at once: each message got its own whole answer`;
}

/**
 * The history also holds earlier rounds, so the last match names the message being answered: after
 * "Stop 2" and "Send 2" it is "Answer to Send 2".
 */
const lastUserText = (messages: unknown) =>
  `Answer to ${JSON.stringify(messages)
    .match(/(?:Stop|Send) \d+/g)
    ?.at(-1)}`;

/** Ten seconds is the shortest silence that the executable can be told to give up after. */
export async function stall(): Promise<string> {
  const claude = await startClaudeFixture();
  const agent = claude.createAgent({ envOverrides: { CLAUDE_BYTE_STREAM_IDLE_TIMEOUT_MS: '10000' } }, { id: 'stall' });
  // Requests that don't stream fail, so none of them can supply the answer that the silent stream
  // withholds.
  claude.fake.respond(({ body }) => (body.stream ? { text: 'This goes silent', stallAfter: 3 } : { status: 500 }));
  const events = await runTurn(agent, 'Hello');
  const errors = ofType(events, 'typed_error').map(({ error }) => error.code);
  if (errors.length !== 1 || ofType(events, 'complete').length !== 1)
    throw new Error(`Ended with ${JSON.stringify(events)}`);
  claude.fake.respond(() => ({ text: 'Back' }));
  const answers = ofType(await runTurn(agent, 'Again'), 'text_complete');
  await claude.dispose();
  if (answers[0]?.text !== 'Back') throw new Error('No answer afterwards');
  return `A stream that goes silent ended its turn once, as "${errors[0]}", and the next message was answered`;
}
