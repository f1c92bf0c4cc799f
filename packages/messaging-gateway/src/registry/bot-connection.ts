/*
 * Brings a bot from its stored credential to a running adapter, and keeps the workspace's status
 * in step. Each attempt gets a check from the workspace that tells whether it still counts, and
 * asks it again after waiting, because a disconnect can overtake it. Failures are stripped of the
 * token before they are logged, shown or returned. Passing ones, at the start or later, schedule
 * another attempt with a longer delay.
 */
import type { PlatformId } from '@velto/shared/protocol/messaging';
import { EngineError, type EngineText, reasonOf } from '@velto/shared/i18n/say';
import type { BotAdapter } from '../adapters/contract.ts';
import { isPassing } from '../outbound/failures.ts';
import { credentialId, MISSING_CREDENTIALS, withoutSecrets, type BotPlatform } from './bot-credentials.ts';
import type { StatusChange, WorkspaceMessagingState } from './workspace.ts';

const FIRST_RETRY_MS = 5000;
const LONGEST_RETRY_MS = 60_000;

export async function readCredential(workspace: WorkspaceMessagingState, platform: BotPlatform): Promise<string> {
  // A failed read is treated like an absent credential, so connecting then ends with the
  // platform's message about missing credentials.
  const stored = await workspace.options.credentialManager.get(credentialId(workspace.id, platform)).catch(() => null);
  return stored?.value ?? '';
}

/**
 * Connects from the stored credential. Gives the reason when that fails, which the status then shows too. A platform
 * that can't be reached is tried again, since an application often starts before the network is up.
 */
export async function connectBot(
  workspace: WorkspaceMessagingState,
  platform: BotPlatform,
  retryMs = FIRST_RETRY_MS,
): Promise<EngineText | undefined> {
  const { gateway, options, log } = workspace;
  const isCurrent = workspace.beginLink(platform);
  const retryIfPassing = (failure: unknown) => {
    // The wait doubles with each attempt up to the limit: 5, 10, 20, 40, then 60 seconds. The
    // current attempt waits retryMs, and the doubled value is handed to the next.
    const retry = () => void connectBot(workspace, platform, Math.min(retryMs * 2, LONGEST_RETRY_MS));
    if (isPassing(failure)) workspace.retryLink(platform, retry, retryMs);
  };
  let token = '';
  let adapter: BotAdapter | undefined;
  try {
    // The former adapter goes first, so that a new token does not run beside the old connection.
    await gateway.unregisterAdapter(platform);
    token = await readCredential(workspace, platform);
    if (!token) throw new EngineError(MISSING_CREDENTIALS[platform]);
    const { createAdapter } = await options.platforms[platform]();
    // Nothing has been created yet, so an overtaken attempt can simply end, without reporting a
    // failure.
    if (!isCurrent()) return undefined;

    adapter = createAdapter();
    gateway.registerAdapter(adapter);
    await startAdapter(workspace, adapter, token, isCurrent, retryIfPassing);
    // The start may return early because it was overtaken; its adapter must then be ended here, or
    // it would go on running.
    if (!isCurrent()) await gateway.destroyAdapter(adapter);
    return undefined;
  } catch (failure) {
    const error = withoutSecrets(reasonOf(failure), token);
    log.error(`failed to connect ${platform}`, { event: `${platform}_connect_failed`, error: error.words });
    // An overtaken attempt must not touch the status or the registered adapter, which may belong
    // to its successor. It destroys just the adapter it made itself.
    if (isCurrent()) {
      workspace.setStatus(platform, { state: 'error', lastError: error });
      retryIfPassing(failure);
      await gateway.unregisterAdapter(platform);
    } else if (adapter) await gateway.destroyAdapter(adapter);
    return error;
  }
}

async function startAdapter(
  workspace: WorkspaceMessagingState,
  adapter: BotAdapter,
  token: string,
  isCurrent: () => boolean,
  onLost: (failure: Error) => void,
): Promise<void> {
  const { platform } = adapter;
  const entry = workspace.config.platform(platform);
  await adapter.initialize({
    token,
    endpoints: workspace.options.endpoints,
    proxyFor: workspace.options.proxyFor,
    acceptedSupergroupChatId: entry?.supergroup?.chatId,
    lastHeard: () => lastHeardOn(workspace, platform),
    logger: workspace.log.child({ component: `${platform}-adapter`, platform }),
  });
  // Initializing can take long enough for a disconnect to come in between.
  if (!isCurrent()) return;

  // Kept outside the handler, since a change can arrive while the bot's name is being asked for.
  // The last line builds on the newest value, so it does not overwrite an error with "connected".
  let status: StatusChange = { state: 'connected' };
  adapter.onStatus?.((change) => {
    const error = change.state === 'connected' ? undefined : change.error;
    status = { state: change.state, lastError: error && withoutSecrets(error, token) };
    if (!isCurrent()) return;
    workspace.setStatus(platform, status);
    // Lark's library gives up for good when its platform is busy for a moment.
    if (change.state === 'error') onLost(new Error(String(error)));
  });
  const botName = await askBotName(adapter);
  if (!isCurrent()) return;
  workspace.botUsernames.set(platform, botName);
  workspace.setStatus(platform, { ...status, identity: botName ?? entry?.domain });
}

/** What was written before a chat was bound, or while it was not, is none of its session's business. */
const lastHeardOn = ({ bindings, lastHeard }: WorkspaceMessagingState, platform: PlatformId) =>
  bindings.getAll().flatMap(({ enabled, channelId, createdAt, ...binding }) => {
    const heardAt = lastHeard.get(channelId);
    const isAsked = enabled && binding.platform === platform && heardAt;
    // With a chat bound at 200 and last heard at 150, the result is 200; last heard at 250, it is
    // 250.
    return isAsked ? [{ channelId, timestamp: Math.max(heardAt, createdAt) }] : [];
  });

/**
 * The name is for display, so failing to get it does not fail the connection.
 */
async function askBotName(adapter: BotAdapter): Promise<string | undefined> {
  try {
    const info = await adapter.getBotInfo();
    return info?.username ?? info?.name;
  } catch {
    return undefined;
  }
}
