import { createHash } from 'node:crypto';

const MAX_LENGTH = 64;
const HASH_LENGTH = 8;

/**
 * Providers refuse a whole request for one tool whose name is long or has a dot in it, and sources do have such tools.
 * The model knows those by an alias; the host never sees it.
 */
export class ToolAliases {
  readonly #hostNames = new Map<string, string>();

  /** The same in every process, since stored conversations name it. */
  aliasOf(hostName: string): string {
    const plain = hostName.replace(/[^\w-]/g, '_');
    if (plain === hostName && plain.length <= MAX_LENGTH) return hostName;
    const hash = createHash('sha256').update(hostName).digest('hex').slice(0, HASH_LENGTH);
    const alias = `${plain.slice(0, MAX_LENGTH - HASH_LENGTH - 1)}_${hash}`;
    this.#hostNames.set(alias, hostName);
    return alias;
  }

  hostNameOf(name: string): string {
    return this.#hostNames.get(name) ?? name;
  }
}
