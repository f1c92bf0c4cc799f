import { execSync } from 'node:child_process';
import { createHash, pbkdf2Sync } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { homedir, hostname, userInfo } from 'node:os';

export const KEY_SIZE = 32;
export const PBKDF2_ITERATIONS = 100_000;

// Fixed for all time: a changed tag makes every stored secret unreadable.
const VERSION_TAG = 'velto-vault-02';
const LEGACY_VERSION_TAG = 'velto-vault-01';

const MACHINE_ID_FILES = ['/var/lib/dbus/machine-id', '/etc/machine-id'];

const MACHINE_ID_COMMANDS: Partial<Record<NodeJS.Platform, { command: string; pattern: RegExp }>> = {
  darwin: {
    command: 'ioreg -rd1 -c IOPlatformExpertDevice | grep IOPlatformUUID',
    pattern: /"IOPlatformUUID"\s*=\s*"([^"]+)"/,
  },
  win32: {
    command: 'reg query HKEY_LOCAL_MACHINE\\SOFTWARE\\Microsoft\\Cryptography /v MachineGuid',
    pattern: /MachineGuid\s+REG_SZ\s+(\S+)/,
  },
};

/** Stands in for the machine's own id when the system does not tell it. */
export const userMachineId = (): string => `${userInfo().username}:${homedir()}`;

export function getStableMachineId(platform: NodeJS.Platform = process.platform): string {
  try {
    const source = MACHINE_ID_COMMANDS[platform];
    if (source) {
      const output = execSync(source.command, { encoding: 'utf8', stdio: ['ignore', 'pipe', 'pipe'] });
      return source.pattern.exec(output)?.[1] ?? userMachineId();
    }
    const file = MACHINE_ID_FILES.find((path) => existsSync(path));
    return file === undefined ? userMachineId() : readFileSync(file, 'utf8').trim();
  } catch {
    return userMachineId();
  }
}

function deriveKey(secret: string, salt: Buffer): Buffer {
  const password = createHash('sha256').update(secret, 'utf8').digest();
  return pbkdf2Sync(password, salt, PBKDF2_ITERATIONS, KEY_SIZE, 'sha256');
}

export const deriveMachineKey = (machineId: string, salt: Buffer): Buffer => deriveKey(machineId + VERSION_TAG, salt);

/** The key of files from before machine ids were used; it only ever reads. */
export const deriveLegacyKey = (salt: Buffer): Buffer =>
  deriveKey(hostname() + userInfo().username + homedir() + LEGACY_VERSION_TAG, salt);
