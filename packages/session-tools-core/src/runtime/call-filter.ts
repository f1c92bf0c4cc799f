const MACHINES: Partial<Record<string, { id: number; socketCall: number; pairCall: number; linkCalls: number[] }>> = {
  x64: { id: 0xc000003e, socketCall: 41, pairCall: 53, linkCalls: [88, 266] },
  arm64: { id: 0xc00000b7, socketCall: 198, pairCall: 199, linkCalls: [36] },
};
/** The queues of io_uring open sockets without the system call for that. */
const IO_URING_SETUP_CALL = 425;
/** From here on stand the same calls once more, for programs with 32-bit pointers. */
const FIRST_X32_CALL = 0x40000000;
const AF_UNIX = 1;
const SOCK_STREAM = 1;
/** The rest of the number are options, such as to close it in other programs. */
const SOCKET_KIND = 0xf;

const OFFSET = { call: 0, machine: 4, firstArgument: 16, secondArgument: 24 };
const ALLOW = 0x7fff0000;
const FAIL_WITH_EPERM = 0x00050001;

type Instruction = [code: number, skipIfTrue: number, skipIfFalse: number, value: number];

const load = (offset: number): Instruction => [0x20, 0, 0, offset];
const answer = (verdict: number): Instruction => [0x06, 0, 0, verdict];
const ifEqual = (value: number, verdict: number): Instruction[] => [[0x15, 0, 1, value], answer(verdict)];
const unlessEqual = (value: number, verdict: number): Instruction[] => [[0x15, 1, 0, value], answer(verdict)];
const ifAtLeast = (value: number, verdict: number): Instruction[] => [[0x35, 0, 1, value], answer(verdict)];

const maskWith = (bits: number): Instruction => [0x54, 0, 0, bits];
const whereEqual = (value: number, then: Instruction[]): Instruction[] => [[0x15, 0, then.length, value], ...then];

function encode([code, skipIfTrue, skipIfFalse, value]: Instruction): Buffer {
  const bytes = Buffer.alloc(8);
  bytes.writeUInt16LE(code, 0);
  bytes.writeUInt8(skipIfTrue, 2);
  bytes.writeUInt8(skipIfFalse, 3);
  bytes.writeUInt32LE(value, 4);
  return bytes;
}

/**
 * A seccomp program that refuses to open sockets. Neither a read-only file system nor a network of its own keeps a
 * script from the sockets that are files, and behind those wait the desktop's bus and other services that run any
 * command for it.
 *
 * Of the sockets that are made in pairs, which Node needs for its children, only streams are tied to each other: from
 * any other kind a message can be sent to those services by their address.
 *
 * It refuses to make symbolic links too: `sleep 9; echo x > data/a` is judged before it waits, and would then write
 * wherever a script has made "a" lead.
 *
 * Undefined on a processor that we have no numbers for.
 */
export function buildCallFilter(refused: 'all' | 'local'): Uint8Array | undefined {
  const machine = MACHINES[process.arch];
  if (!machine) return undefined;
  const program = [
    load(OFFSET.machine),
    ...unlessEqual(machine.id, FAIL_WITH_EPERM),
    load(OFFSET.call),
    ...ifAtLeast(FIRST_X32_CALL, FAIL_WITH_EPERM),
    ...ifEqual(IO_URING_SETUP_CALL, FAIL_WITH_EPERM),
    ...machine.linkCalls.flatMap((call) => ifEqual(call, FAIL_WITH_EPERM)),
    ...whereEqual(machine.pairCall, [
      load(OFFSET.secondArgument),
      maskWith(SOCKET_KIND),
      ...unlessEqual(SOCK_STREAM, FAIL_WITH_EPERM),
      answer(ALLOW),
    ]),
    ...unlessEqual(machine.socketCall, ALLOW),
    load(OFFSET.firstArgument),
    ...ifEqual(AF_UNIX, FAIL_WITH_EPERM),
    answer(refused === 'all' ? FAIL_WITH_EPERM : ALLOW),
  ];
  return Buffer.concat(program.map(encode));
}
