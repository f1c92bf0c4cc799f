/*
 * Generates messages for trying out how a server copes with malformed input. Each starts as a
 * nearly valid envelope with odd values in it, and then goes through one randomly picked kind of
 * damage, which may also leave it alone or replace it altogether. Every choice draws from the
 * `random` that is passed in, so a seeded one repeats the whole sequence. Adding, removing or
 * reordering list entries or draws changes what a given seed produces.
 */
import { MESSAGE_TYPES } from '@velto/shared/protocol/envelope';

export type Random = () => number;

/** The same numbers for the same seed, so that a failure can be seen again. */
export function seededRandom(seed: number): Random {
  // Kept as an unsigned 32-bit number: a seed of -1 becomes 4294967295, and a fraction is cut off.
  let state = seed >>> 0;
  return () => {
    state = (state + 0x6d2b79f5) >>> 0;
    let mixed = Math.imul(state ^ (state >>> 15), state | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    // The shift makes the number unsigned, so the quotient is at least 0 and below 1. `pick`
    // relies on that: a 1 would point past the end of its list.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

const CHANNELS = ['test:echo', 'test:fail', 'test:switch', '', '__proto__', 'constructor', 'no:such'];
const ODD_VALUES: readonly unknown[] = [
  null,
  true,
  -1,
  0.5,
  2 ** 60,
  '',
  'x',
  '\u0000\ud800',
  [],
  {},
  [[[]]],
  { length: 1e9 },
  { __veltoRpcType: 'u8', base64: '%%%' },
  { __veltoRpcType: 'u8', base64: 5 },
  { toString: null, code: 'AUTH_FAILED' },
  'x'.repeat(70_000),
];
const FIELDS = [
  'id',
  'type',
  'channel',
  'args',
  'lastSeq',
  'protocolVersion',
  'token',
  'workspaceId',
  'webContentsId',
  'clientCapabilities',
  'reconnectClientId',
  'error',
  'result',
  '__proto__',
];

export function* hostileMessages(count: number, random: Random): Generator<string | Uint8Array> {
  const pick = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)]!;
  const envelope = () => {
    const fields: [string, unknown][] = [
      ['id', 'm'],
      ['type', pick(MESSAGE_TYPES)],
      ['channel', pick(CHANNELS)],
      ['args', [pick(ODD_VALUES), 1]],
      ['lastSeq', pick([0, 1, 1e9])],
    ];
    // Adds none, one or two fields: a draw of 0.7 gives 2. They come last, and JSON.parse keeps
    // the last of equal keys, so a second "id" replaces "m".
    for (let changes = Math.floor(random() * 3); changes > 0; changes--) fields.push([pick(FIELDS), pick(ODD_VALUES)]);
    // As text, since a record cannot hold "__proto__" or the same key twice.
    return `{${fields.map(([key, value]) => `${JSON.stringify(key)}:${JSON.stringify(value)}`).join(',')}}`;
  };
  // The unchanged text stands here twice, so about one message in five keeps its form and gets
  // past the parser to the checks behind it.
  const damage: readonly ((text: string) => string | Uint8Array)[] = [
    (text) => text,
    (text) => text,
    (text) => text.slice(0, random() * text.length),
    (text) => text.replace(/[":,]/, pick(['', '\\', '}', '0'])),
    (text) => new TextEncoder().encode(text),
    (text) => Uint8Array.from({ length: Math.min(text.length, 200) }, () => random() * 256),
    () => `{"id":"d","type":"request","channel":"test:echo","args":${'['.repeat(20_000)}${']'.repeat(20_000)}}`,
    () =>
      `{"id":"d","type":"request","channel":"test:echo","args":[${'{"__veltoRpcType":'.repeat(9000)}1${'}'.repeat(9000)}]}`,
    () => '{"id":"n","type":"sequence_ack","lastSeq":1e999}',
    () => '',
  ];
  // The envelope is built even for entries that ignore it, so its draws are used up in any case.
  for (let index = 0; index < count; index++) yield pick(damage)(envelope());
}
