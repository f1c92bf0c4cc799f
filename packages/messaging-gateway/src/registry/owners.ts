/*
 * Decides who may talk to a bot, by changing the owners, paired senders and access modes in a
 * workspace's settings and the allow-lists of single chats. Telegram works with a list of owners,
 * while the other platforms collect the senders who redeemed a code. Somebody waiting for
 * permission is let in either as an owner or in one chat, depending on why they were held back,
 * and their pending entry is then dismissed. Where access is being taken away, the chats are
 * closed even if the settings can't be saved.
 */
import type {
  AllowPendingSenderResult,
  BindingAccess,
  MessagingPendingSenderInfo,
  MessagingPlatformAccessMode,
  MessagingPlatformOwnerInfo as Owner,
  PendingEntryKey,
  PlatformId,
} from '@velto/shared/protocol/messaging';
import { engineError } from '@velto/shared/i18n/say';
import { mergeList } from '@velto/shared/utils/merge-json';
import type { ChatEvent } from '../adapters/contract.ts';
import type { WorkspaceMessagingState } from './workspace.ts';

function requireOwnerLists(platform: PlatformId): void {
  if (platform !== 'telegram') throw new Error('Owner lists are only supported on Telegram in this build.');
}

export const getOwners = ({ config }: WorkspaceMessagingState, platform: PlatformId = 'telegram'): Owner[] =>
  config.platform(platform)?.owners ?? [];

/** The first owner makes the bot private, unless the user has chosen otherwise. */
function addOwner(workspace: WorkspaceMessagingState, owner: Omit<Owner, 'addedAt'>): void {
  const owners = [...getOwners(workspace), { ...owner, addedAt: Date.now() }];
  // A mode already stored is kept, so a bot that was opened on purpose stays open when an owner is
  // added.
  const accessMode = workspace.config.platform('telegram')?.accessMode ?? 'owner-only';
  workspace.config.patchPlatform('telegram', { owners, accessMode });
}

/**
 * Whoever redeems a code has it from the user. On Telegram the list of owners says who is trusted, and nothing else.
 */
export function trustPairedSender(workspace: WorkspaceMessagingState, sender: ChatEvent): void {
  const { config, log } = workspace;
  const { platform, senderId } = sender;
  if (platform !== 'telegram') {
    const known = config.platform(platform)?.pairedSenderIds ?? [];
    if (!known.includes(senderId)) config.patchPlatform(platform, { pairedSenderIds: [...known, senderId] });
  } else if (getOwners(workspace).length === 0) {
    // This happens just while the list is empty. Later, a Telegram sender who redeems a code does
    // not become an owner by it.
    addOwner(workspace, { userId: senderId, displayName: sender.senderName, username: sender.senderUsername });
    log.info('seeded first owner', { event: 'first_owner_seeded', platform, ownerId: senderId });
    // Many try the bot before they have a code, and would wait for their own permission.
    workspace.pending.dismiss(platform, senderId, { reason: 'not-owner' });
  }
}

/**
 * Disconnects a chat for the user, who wants its people out: each could connect it anew, or any other chat. Whoever
 * leaves a chat by a command stays trusted, and so does who has another one.
 */
export function removeBinding({ bindings, config }: WorkspaceMessagingState, bindingId: string): boolean {
  const binding = bindings.findById(bindingId);
  if (!binding) return false;
  const { platform } = binding;
  const paired = config.platform(platform)?.pairedSenderIds ?? [];
  // People are compared within one platform, since the paired list is kept per platform.
  const others = bindings.getAll().filter((other) => other.platform === platform && other !== binding);
  const elsewhere = new Set(others.flatMap(({ people = [] }) => people));
  // With a, b and c paired, a and b in this chat and b also in another, only a is removed. A
  // binding that does not record its people puts all paired senders up for removal: then a and c
  // go and b stays.
  const gone = (binding.people ?? paired).filter((id) => !elsewhere.has(id));
  const pairedSenderIds = paired.filter((id) => !gone.includes(id));
  try {
    // Saving can throw. The chat is unbound regardless, and the error still reaches the caller in
    // place of the result.
    if (pairedSenderIds.length < paired.length) config.patchPlatform(platform, { pairedSenderIds });
  } finally {
    bindings.unbindById(bindingId);
  }
  return true;
}

export function setOwners(
  workspace: WorkspaceMessagingState,
  platform: PlatformId,
  owners: Owner[],
  basedOn?: Owner[],
): Owner[] {
  requireOwnerLists(platform);
  const merged = mergeList(basedOn, owners, getOwners(workspace));
  // One entry is left for each user id: the last one wins but takes the place of the first, so a1,
  // b, a2 becomes a2, b.
  const distinct = new Map(merged.map((owner) => [owner.userId, owner]));
  workspace.config.patchPlatform(platform, { owners: [...distinct.values()] });
  // Returns the merged list as it is now held, which can differ from the one the caller sent.
  return getOwners(workspace);
}

export function setAccessMode(
  workspace: WorkspaceMessagingState,
  platform: PlatformId,
  accessMode: MessagingPlatformAccessMode,
): void {
  if (platform !== 'telegram') throw new Error('Access mode is only supported on Telegram in this build.');
  try {
    workspace.config.patchPlatform(platform, { accessMode });
  } finally {
    // Locking down takes effect on the chats even when the mode could not be saved; the error is
    // still thrown afterwards.
    if (accessMode === 'owner-only') workspace.bindings.closeOpenBindings(platform);
  }
}

export function setBindingAccess(
  { bindings }: WorkspaceMessagingState,
  bindingId: string,
  access: BindingAccess,
): void {
  const accessMode = access.mode ?? 'inherit';
  // Sender ids sent along with any other mode are ignored.
  const sent = accessMode === 'allow-list' ? (access.allowedSenderIds ?? []) : [];
  const stored = bindings.findById(bindingId)?.config;
  // A list left over from a time when the chat had another mode is not merged in, so it can't come
  // back unnoticed.
  const others = stored?.accessMode === 'allow-list' ? stored.allowedSenderIds : undefined;
  const allowedSenderIds = mergeList(access.basedOn, sent, others);
  if (!bindings.updateBindingConfig(bindingId, { accessMode, allowedSenderIds }))
    throw engineError('engine.messaging.noBinding');
}

export function allowPendingSender(
  workspace: WorkspaceMessagingState,
  platform: PlatformId,
  userId: string,
  key?: PendingEntryKey,
): AllowPendingSenderResult {
  requireOwnerLists(platform);
  const entry = workspace.pending.find(platform, userId, key);
  if (!entry) throw engineError('engine.messaging.senderGone');
  // Someone held back by one chat's list is admitted to that chat alone, and does not become an
  // owner of the bot.
  if (entry.reason === 'not-on-binding-allowlist') return allowInOneChat(workspace, entry);

  const { displayName, username } = entry;
  const isOwner = getOwners(workspace).some((owner) => owner.userId === userId);
  // The check avoids a second entry for a user who became an owner while the request was still
  // pending.
  if (!isOwner) addOwner(workspace, { userId, displayName, username });
  workspace.pending.dismiss(platform, userId);
  return { owners: getOwners(workspace) };
}

function allowInOneChat(
  workspace: WorkspaceMessagingState,
  entry: MessagingPendingSenderInfo,
): AllowPendingSenderResult {
  const { platform, userId, reason, bindingId } = entry;
  if (!bindingId) throw new Error('Pending entry is binding-scoped but has no bindingId.');
  const binding = workspace.bindings.findById(bindingId);
  if (binding) {
    const allowedSenderIds = [...new Set([...binding.config.allowedSenderIds, userId])];
    // The chat is switched to its own allow-list, whatever its mode was before.
    setBindingAccess(workspace, bindingId, { mode: 'allow-list', allowedSenderIds });
  }
  // Dismissed before the error below, so that a request for a chat that no longer exists does not
  // stay in the list for good.
  workspace.pending.dismiss(platform, userId, { reason, bindingId });
  if (!binding) throw engineError('engine.messaging.bindingGone');
  return { owners: getOwners(workspace), bindingId };
}
