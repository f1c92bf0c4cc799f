import { getBrowserToolEnabled } from '@velto/shared/config/settings';
import { allowServerBrowsing, getServerBrowsing } from '@velto/shared/config/workspaces';
import { CodedError } from '@velto/shared/protocol/errors';
import { resolveAddress } from '../addresses.ts';
import { startGuestGate } from './guest-gate.ts';
import { isPrivateHost } from './private-address.ts';

/** Without a host: whether the server may browse from here at all. */
type AskUser = (server: string, host?: string) => Promise<boolean>;

const REFUSED_FOR_MS = 10 * 60_000;

/** What the servers of remote workspaces may do with the browser of this machine. */
export class GuestRights {
  readonly #askUser: AskUser;
  readonly #gates = new Map<string, Promise<string>>();
  readonly #asking = new Map<string, Promise<void>>();
  readonly #refusedAt = new Map<string, number>();
  /** Of a server that the user named for this run alone: no entry keeps what it may do. */
  readonly #unlisted = new Map<string, string[]>();

  constructor(askUser: AskUser) {
    this.#askUser = askUser;
  }

  /** The proxy that the server's windows go through. */
  readonly gateOf = (server: string): Promise<string> => {
    const gate = this.#gates.get(server) ?? startGuestGate((host) => this.#isAllowed(server, host));
    this.#gates.set(server, gate);
    return gate;
  };

  async assertMayBrowse(server: string): Promise<void> {
    if (!getBrowserToolEnabled()) throw refusal('The browser tool is switched off on the machine of the user.');
    if (!(await this.#allows(server))) throw refusal('The user has not allowed this server to browse from here.');
  }

  /** Only what a window is led to is asked about; frames and scripts are refused by the gate without a question. */
  async assertMayOpen(server: string, typed: string): Promise<void> {
    const host = URL.parse(resolveAddress(typed))?.hostname;
    if (!host || this.#isAllowed(server, host) || !(await isPrivateHost(host))) return;
    if (!(await this.#allows(server, host))) throw refusal(`The user has not allowed this server to open ${host}.`);
  }

  async #allows(server: string, host?: string): Promise<boolean> {
    // One question at a time, which may answer this one too.
    while (this.#asking.has(server)) await this.#asking.get(server);
    if (this.#isAllowed(server, host)) return true;
    if (Date.now() - (this.#refusedAt.get(server) ?? -Infinity) < REFUSED_FOR_MS) return false;
    const ask = async () => {
      const agrees = await this.#askUser(server, host).catch(() => false);
      if (agrees) this.#allow(server, host);
      else this.#refusedAt.set(server, Date.now());
      this.#asking.delete(server);
    };
    const asking = ask();
    this.#asking.set(server, asking);
    await asking;
    return this.#isAllowed(server, host);
  }

  #allow(server: string, host?: string): void {
    allowServerBrowsing(server, host);
    if (getServerBrowsing(server)) return;
    this.#unlisted.set(server, [...(this.#unlisted.get(server) ?? []), ...(host === undefined ? [] : [host])]);
  }

  #isAllowed(server: string, host?: string): boolean {
    const hosts = getServerBrowsing(server) ?? this.#unlisted.get(server);
    return hosts !== undefined && (host === undefined || hosts.includes(host));
  }
}

const refusal = (text: string) => new CodedError('CAPABILITY_UNAVAILABLE', text);
