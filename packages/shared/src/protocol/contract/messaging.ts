/*
 * Types the messaging requests as a table from channel name to function type, so it has no effect
 * at run time. `RpcContract` inherits the rows, and the arguments and the result of a channel are
 * read off its function type there. Results are written without a Promise, as plain values. No row
 * takes a workspace id; platform, session, binding or sender ids narrow a request further where it
 * needs them.
 */
import type {
  AllowPendingSenderResult,
  BindingAccess,
  LarkCredentials,
  MessagingBinding,
  MessagingConfig,
  MessagingConfigInfo,
  MessagingPendingSenderInfo,
  MessagingPlatformAccessMode,
  MessagingPlatformOwnerInfo,
  MessagingTestResult,
  PairingCodeResult,
  PendingEntryKey,
  PlatformId,
  SlackCredentials,
  WorkspaceSupergroup,
} from '../messaging.ts';
import type { SuccessResult } from '../sessions.ts';

/**
 * Has the same `C` as `Save`, so one credentials value fits both calls: a plain string for
 * Telegram and Discord, an object type of its own for Slack and Lark. Only the result differs.
 */
type Test<C> = (credentials: C) => MessagingTestResult;
/**
 * Takes the whole credentials value, not a part of it. `Save<string>` becomes `(credentials:
 * string) => SuccessResult`.
 */
type Save<C> = (credentials: C) => SuccessResult;
/**
 * Stands for both "messaging:disconnect" and "messaging:forget". As their types are equal, the
 * compiler does not notice when the handlers of the two are swapped.
 */
type ActOnPlatform = (platform: PlatformId) => SuccessResult;

/** All of it is about the workspace of the calling window. */
export interface MessagingContract {
  'messaging:getConfig': () => MessagingConfigInfo;
  'messaging:updateConfig': (change: Partial<MessagingConfig>) => SuccessResult;
  'messaging:saveTelegram': Save<string>;
  'messaging:testTelegram': Test<string>;
  'messaging:saveDiscord': Save<string>;
  'messaging:testDiscord': Test<string>;
  'messaging:saveSlack': Save<SlackCredentials>;
  'messaging:testSlack': Test<SlackCredentials>;
  'messaging:saveLark': Save<LarkCredentials>;
  'messaging:testLark': Test<LarkCredentials>;
  'messaging:disconnect': ActOnPlatform;
  'messaging:forget': ActOnPlatform;

  'messaging:generateCode': (sessionId: string, platform: PlatformId) => PairingCodeResult;
  'messaging:generateSupergroupCode': (platform: PlatformId) => PairingCodeResult;
  'messaging:getSupergroup': () => WorkspaceSupergroup | null;
  'messaging:unbindSupergroup': () => SuccessResult;
  'messaging:getBindings': () => MessagingBinding[];
  'messaging:unbind': (sessionId: string, platform?: PlatformId) => SuccessResult;
  'messaging:unbindBinding': (bindingId: string) => SuccessResult;
  'messaging:setBindingAccess': (bindingId: string, access: BindingAccess) => SuccessResult;

  'messaging:getPlatformOwners': (platform: PlatformId) => MessagingPlatformOwnerInfo[];
  'messaging:setPlatformOwners': (
    platform: PlatformId,
    owners: MessagingPlatformOwnerInfo[],
    basedOn?: MessagingPlatformOwnerInfo[],
  ) => MessagingPlatformOwnerInfo[];
  'messaging:getPlatformAccessMode': (platform: PlatformId) => MessagingPlatformAccessMode;
  'messaging:setPlatformAccessMode': (platform: PlatformId, mode: MessagingPlatformAccessMode) => SuccessResult;
  'messaging:getPendingSenders': (platform?: PlatformId) => MessagingPendingSenderInfo[];
  'messaging:allowPendingSender': (
    platform: PlatformId,
    userId: string,
    entry?: PendingEntryKey,
  ) => AllowPendingSenderResult;
  'messaging:dismissPendingSender': (platform: PlatformId, userId: string, entry?: PendingEntryKey) => SuccessResult;

  'messaging:waStartConnect': () => SuccessResult;
  'messaging:waSubmitPhone': (phoneNumber: string) => SuccessResult;
}
