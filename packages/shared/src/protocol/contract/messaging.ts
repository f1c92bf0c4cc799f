import type { SuccessResult } from '../sessions.ts';

interface TestResult extends SuccessResult {
  botName?: string;
  botUsername?: string;
}
interface PairingCode {
  code: string;
  expiresAt: number;
  botUsername?: string;
}
interface SlackCredentials {
  botToken: string;
  appToken: string;
}
interface LarkCredentials {
  appId: string;
  appSecret: string;
  domain: 'lark' | 'feishu';
}
/** Tells the attempts of one sender apart. */
interface PendingEntryKey {
  reason?: string;
  bindingId?: string;
}
type Test<C> = (credentials: C) => TestResult;
type Save<C> = (credentials: C) => SuccessResult;
type ActOnPlatform = (platform: string) => SuccessResult;

/** All of it is about the workspace of the calling window. */
export interface MessagingContract {
  'messaging:getConfig': () => unknown;
  'messaging:updateConfig': (change: object) => SuccessResult;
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

  'messaging:generateCode': (sessionId: string, platform: string) => PairingCode;
  'messaging:generateSupergroupCode': (platform: string) => PairingCode;
  'messaging:getSupergroup': () => { chatId: string | number; title: string; capturedAt: number } | null;
  'messaging:unbindSupergroup': () => SuccessResult;
  'messaging:getBindings': () => unknown[];
  'messaging:unbind': (sessionId: string, platform?: string) => SuccessResult;
  'messaging:unbindBinding': (bindingId: string) => SuccessResult;
  'messaging:setBindingAccess': (
    bindingId: string,
    access: { mode: string; allowedSenderIds: string[] },
  ) => SuccessResult;

  'messaging:getPlatformOwners': (platform: string) => unknown[];
  'messaging:setPlatformOwners': (platform: string, owners: unknown[]) => unknown[];
  'messaging:getPlatformAccessMode': (platform: string) => 'open' | 'owner-only';
  'messaging:setPlatformAccessMode': (platform: string, mode: 'open' | 'owner-only') => SuccessResult;
  'messaging:getPendingSenders': (platform?: string) => unknown[];
  'messaging:allowPendingSender': (
    platform: string,
    userId: string,
    entry?: PendingEntryKey,
  ) => { owners: unknown[]; bindingId?: string };
  'messaging:dismissPendingSender': (platform: string, userId: string, entry?: PendingEntryKey) => SuccessResult;

  'messaging:waStartConnect': () => SuccessResult;
  'messaging:waSubmitPhone': (phoneNumber: string) => SuccessResult;
}
