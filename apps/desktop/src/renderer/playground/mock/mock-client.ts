/*
 * Builds the client API on an RPC client that looks up answers in a map instead of sending
 * anything. A call goes from the API method to its channel and on to the answer registered for it,
 * while push takes the other way, from a channel to its listeners. Members of BRIDGE have no part
 * in this and sit on the API object directly.
 */
import type { RpcClient } from '@velto/server-core/transport/types';
import { buildClientApi } from '../../../transport/build-client-api.ts';
import { CHANNEL_MAP } from '../../../transport/channel-map/index.ts';
import type { ApiOf, BridgeApi, ClientApi } from '../../../transport/client-api.ts';
import { PLAYGROUND_WORKSPACE } from '../samples/workspace.ts';

type Operations = typeof CHANNEL_MAP;
type Method<Name extends keyof Operations> = ApiOf<{ method: Operations[Name] }>['method'];
/**
 * Picks the names whose channel entry has the given type, so that answers fit only invoked methods
 * and pushes only listeners.
 */
type NamesOf<Type> = {
  [Name in keyof Operations]: Operations[Name]['type'] extends Type ? Name : never;
}[keyof Operations];
/**
 * The arguments that a listener's callback takes, which push must then be given.
 */
type Pushed<Name extends keyof Operations> =
  Method<Name> extends (callback: (...args: infer Args) => void) => unknown ? Args : never;
type Handler = (...args: unknown[]) => unknown;

/** By the name of the client API's method; "browserPane.list" for a member of a group. */
export type Answers = { [Name in NamesOf<'invoke'>]?: Method<Name> } & Partial<BridgeApi>;

const refuse = (name: string) => Promise.reject(new Error(`No handler for: ${name}`));
/**
 * Subscribing still returns a function to unsubscribe, since callers may run it on cleanup.
 */
const neverFires = () => () => undefined;

const BRIDGE: BridgeApi = {
  getRuntimeEnvironment: () => 'desktop',
  isEmbeddedServerEnabled: () => true,
  isClassicModeDefault: () => true,
  isThinClient: () => false,
  getTransportConnectionState: async () => ({ mode: 'local', status: 'connected', url: '', attempt: 0, updatedAt: 0 }),
  onTransportConnectionStateChanged: neverFires,
  onTransferProgress: neverFires,
  reconnectTransport: async () => undefined,
  changeLanguage: async () => undefined,
  getSystemWarnings: async () => ({ vcredistMissing: false, setAsideFiles: [] }),
  getFilePath: () => null,
  getWindowWorkspaceIds: () => [PLAYGROUND_WORKSPACE.id],
  performOAuth: () => refuse('performOAuth'),
  startClaudeOAuth: () => refuse('startClaudeOAuth'),
  startChatGptOAuth: () => refuse('startChatGptOAuth'),
  relaunchApp: () => refuse('relaunchApp'),
  removeWorkspace: () => refuse('removeWorkspace'),
  invokeOnServer: () => refuse('invokeOnServer'),
  transferSessionToWorkspace: () => refuse('transferSessionToWorkspace'),
};

/** The whole client API with no server behind it. What has no answer is refused, as by a server without the handler. */
export class MockClient {
  readonly api: ClientApi;
  readonly #answers = new Map<string, Handler>();
  readonly #listeners = new Map<string, Set<Handler>>();

  constructor() {
    const client: RpcClient = {
      invoke: async (channel, ...args) => {
        // Never the arguments: they may hold a key that was typed into a form.
        console.debug(`[Playground] ${channel}`);
        // Looked up at call time, so an answer given later takes effect on the next call.
        const answer = this.#answers.get(channel);
        return answer ? answer(...args) : refuse(channel);
      },
      on: (channel, listener) => {
        const listeners = this.#listeners.get(channel) ?? new Set();
        this.#listeners.set(channel, listeners.add(listener));
        return () => void listeners.delete(listener);
      },
      handleCapability: () => undefined,
    };
    // BRIDGE comes last so that its members win over built ones of the same name. The spread makes
    // a new object, which lets answer overwrite members for this mock alone.
    this.api = { ...buildClientApi(client, CHANNEL_MAP, (channel) => this.#answers.has(channel)), ...BRIDGE };
  }

  /**
   * Can be called repeatedly: a later answer replaces the earlier one of that name and leaves the
   * others in place.
   */
  answer(answers: Answers): void {
    for (const [name, answer] of Object.entries(answers)) {
      if (name in BRIDGE) Object.assign(this.api, { [name]: answer });
      else this.#answers.set(CHANNEL_MAP[name as keyof Operations].channel, answer as Handler);
    }
  }

  /**
   * Runs the listeners synchronously. One that throws is logged, and the rest still get the event.
   */
  push<Name extends NamesOf<'listener'>>(name: Name, ...args: Pushed<Name>): void {
    for (const listener of this.#listeners.get(CHANNEL_MAP[name].channel) ?? []) {
      try {
        listener(...args);
      } catch (error) {
        console.error(`[Playground] A listener of ${name} failed`, error);
      }
    }
  }
}
