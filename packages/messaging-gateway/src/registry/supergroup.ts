/*
 * Pairs a workspace with one Telegram forum group and gives automations their own topics in it.
 * The group is kept in the Telegram settings and also told to the running adapter, so pairing
 * needs that adapter, while unpairing works without it. Binding an automation session starts from
 * the stored group: its chat id and the trimmed topic name identify the topic, and the session is
 * then bound to that topic's thread.
 */
import { messageOf } from '@velto/shared/utils/message-of';
import type { ForumAdapter } from '../adapters/contract.ts';
import type { AutomationBindInput } from '../sessions.ts';
import type { WorkspaceMessagingState } from './workspace.ts';

const MAX_TOPIC_NAME_LENGTH = 128;

/**
 * Expected failures are returned as values, so callers must look at `ok`. `error` is filled in
 * only for 'topic-create-failed'.
 */
export type AutomationBindResult =
  | { ok: true; chatId: string; threadId: number; reused: boolean }
  | { ok: false; reason: 'invalid-name' | 'no-supergroup' | 'no-adapter' | 'topic-create-failed'; error?: string };

/**
 * Undefined when no Telegram adapter is registered. Being registered does not mean being
 * connected.
 */
const forumAdapter = ({ gateway }: WorkspaceMessagingState) =>
  gateway.getAdapter('telegram') as ForumAdapter | undefined;

/**
 * Every check comes before the first change, so a refused group leaves an earlier pairing as it
 * was.
 */
export async function bindSupergroup(
  workspace: WorkspaceMessagingState,
  chatId: string,
  fallbackTitle?: string,
): Promise<{ title: string }> {
  const adapter = forumAdapter(workspace);
  if (!adapter) throw new Error('Telegram adapter is not running. Connect the bot first.');
  const refusal = (reason: string) => new Error(`Cannot pair as supergroup: ${reason}`);
  const chat = await adapter.getChatInfo(chatId);
  if (!chat) {
    throw refusal(
      'unable to read chat metadata. The bot may have been removed from the chat or lost permission to read it.',
    );
  }
  if (chat.type !== 'supergroup') {
    throw refusal(`chat type is "${chat.type}" — must be a supergroup. DMs and basic groups cannot host topics.`);
  }
  if (!chat.isForum) {
    throw refusal(
      'the supergroup does not have topics enabled. In Telegram, open the group → Edit → enable "Topics", then try /pair again.',
    );
  }

  // `||` also skips an empty title: first the chat's own, then the fallback, then "Group " with
  // the id.
  const title = chat.title || fallbackTitle || `Group ${chatId}`;
  adapter.setAcceptedSupergroupChatId(chatId);
  // There is room for one group only, so pairing another replaces the first.
  workspace.config.patchPlatform('telegram', { supergroup: { chatId, title, capturedAt: Date.now() } });
  workspace.log.info('workspace supergroup bound', { event: 'workspace_supergroup_bound', chatId, title });
  return { title };
}

/** The bindings of its topics stay, and work again when the same group is paired again. */
export function unbindSupergroup(workspace: WorkspaceMessagingState): void {
  if (!workspace.config.platform('telegram')?.supergroup) return;
  forumAdapter(workspace)?.setAcceptedSupergroupChatId(undefined);
  workspace.config.patchPlatform('telegram', { supergroup: undefined });
  workspace.log.info('workspace supergroup unbound', { event: 'workspace_supergroup_unbound' });
}

/** Binds a session to the topic of that name, which is made on its first use. */
export async function bindAutomationSession(
  workspace: WorkspaceMessagingState,
  { sessionId, topicName }: AutomationBindInput,
): Promise<AutomationBindResult> {
  const { config, topics, bindings } = workspace;
  const name = topicName.trim();
  // The length counts after trimming: a name of 128 passes, one of 129 is refused.
  if (!name || name.length > MAX_TOPIC_NAME_LENGTH) return { ok: false, reason: 'invalid-name' };
  const chatId = config.platform('telegram')?.supergroup?.chatId;
  if (!chatId) return { ok: false, reason: 'no-supergroup' };
  // Has to be read before `findOrCreate`, after which a new topic would look like a known one.
  const reused = topics.get(name, chatId) !== undefined;
  const adapter = forumAdapter(workspace);
  // Where only the network is away, as right after a start, what is written to a known topic waits for it.
  if (!config.isConfigured('telegram') || !(adapter || reused)) return { ok: false, reason: 'no-adapter' };
  try {
    // The adapter may be missing here only if the topic is already known. The `!` therefore relies
    // on `findOrCreate` calling the function just for topics it does not have.
    const { threadId } = await topics.findOrCreate(name, chatId, () => adapter!.createForumTopic(chatId, name));
    bindings.bind(workspace.id, sessionId, { platform: 'telegram', channelId: chatId, threadId }, name);
    return { ok: true, chatId, threadId, reused };
  } catch (error) {
    return { ok: false, reason: 'topic-create-failed', error: messageOf(error) };
  }
}
