import { createHash } from 'node:crypto';
import { readFileSync, readlinkSync, statSync } from 'node:fs';
import { homedir, hostname } from 'node:os';
import { attempt } from '@velto/core/attempt';

const readBoot = () => readFileSync('/proc/sys/kernel/random/boot_id', 'utf8') + readlinkSync('/proc/self/ns/pid');

/** Where there is no such id, computers of one name are told apart by when they were set up. */
const describe = () => attempt(readBoot) ?? hostname() + attempt(() => statSync(homedir()).birthtimeMs);

let known: string | undefined;

/** Names the processes that this one can see: another computer, container or start has others of the same numbers. */
export const processTable = (): string =>
  (known ??= createHash('sha256').update(describe()).digest('hex').slice(0, 12));
