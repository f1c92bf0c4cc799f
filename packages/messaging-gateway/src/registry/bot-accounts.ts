/*
 * Checks a bot's credentials with its platform, stores them, switches the platform on in the
 * workspace's settings and then connects the bot. Saving runs the same test that can be called
 * alone, and stops before anything is written if it fails. The steps that look for a conflict and
 * write are queued per platform over all workspaces, and deletion joins the same queue.
 */
import type { MessagingTestResult } from '@velto/shared/protocol/messaging';
import { createKeyedMutex } from '@velto/shared/utils/keyed-mutex';
import { engineError, EngineError, EngineText, reasonOf, tellFailure } from '@velto/shared/i18n/say';
import type { BotModule } from '../adapters/contract.ts';
import { connectBot, readCredential } from './bot-connection.ts';
import { botKey, credentialId, withoutSecrets, type BotCredentials, type BotPlatform } from './bot-credentials.ts';
import type { MessagingRegistryOptions } from './options.ts';
import type { WorkspaceMessagingState } from './workspace.ts';

const serialize = (credentials: BotCredentials[BotPlatform]): string =>
  typeof credentials === 'string' ? credentials.trim() : JSON.stringify(credentials);

/** Tests, stores and deletes the credentials of bots. */
export class BotAccounts {
  readonly #options: MessagingRegistryOptions;
  readonly #workspaces: ReadonlyMap<string, WorkspaceMessagingState>;
  readonly #onePerPlatform = createKeyedMutex();

  constructor(options: MessagingRegistryOptions, workspaces: ReadonlyMap<string, WorkspaceMessagingState>) {
    this.#options = options;
    this.#workspaces = workspaces;
  }

  async test<P extends BotPlatform>(platform: P, credentials: BotCredentials[P]): Promise<MessagingTestResult> {
    // The serialized form is what would be stored, so both the whole value and the parts of a Lark
    // or Slack record can be cut out of an error.
    const hide = (error: EngineText) => withoutSecrets(error, serialize(credentials));
    try {
      const { testCredentials } = (await this.#options.platforms[platform]()) as BotModule<BotCredentials[P]>;
      const result = await testCredentials(credentials, this.#options.endpoints);
      return result.error ? { ...result, ...tellFailure(hide(new EngineText(result.error, result.said))) } : result;
    } catch (error) {
      return tellFailure(hide(reasonOf(error)));
    }
  }

  /** A refused credential changes nothing. One that only fails to connect stays, for the next start. */
  async save<P extends BotPlatform>(
    workspace: WorkspaceMessagingState,
    platform: P,
    credentials: BotCredentials[P],
  ): Promise<void> {
    const { success, error = '', said } = await this.test(platform, credentials);
    if (!success) throw new EngineError(new EngineText(error, said));
    const value = serialize(credentials);
    // The key is the platform and not the workspace: two workspaces saving the same bot at once
    // would otherwise both pass the check before either had stored its credential.
    await this.#onePerPlatform(platform, async () => {
      await this.#refuseSharedBot(workspace, platform, value);
      await this.#options.credentialManager.set(credentialId(workspace.id, platform), { value });
      const region = typeof credentials === 'object' && 'domain' in credentials ? { domain: credentials.domain } : {};
      workspace.config.patchPlatform(platform, { enabled: true, ...region }, true);
    });
    // By now the credential is stored and the platform enabled, so an error from here reports a
    // failed connection and does not undo the save.
    const failure = await connectBot(workspace, platform);
    if (failure) throw new EngineError(failure);
  }

  /** A failure is the caller's: the user must not take a token for deleted that is still stored. */
  async delete({ id }: WorkspaceMessagingState, platform: BotPlatform): Promise<void> {
    await this.#onePerPlatform(platform, () => this.#options.credentialManager.delete(credentialId(id, platform)));
  }

  /** Telegram would throw one of the two out; the others share the messages out at random, or answer twice. */
  async #refuseSharedBot(own: WorkspaceMessagingState, platform: BotPlatform, value: string): Promise<void> {
    for (const other of this.#workspaces.values()) {
      // A workspace may replace its own token, so it is not compared with itself.
      if (other === own || !other.config.isConfigured(platform)) continue;
      const stored = await readCredential(other, platform);
      // Telegram tokens "1:old" and "1:new" both give the key "1" and so count as one bot.
      if (stored && botKey(platform, stored) === botKey(platform, value)) {
        throw engineError('engine.messaging.sharedBot');
      }
    }
  }
}
