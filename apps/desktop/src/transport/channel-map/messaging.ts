import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import type { SuccessResult } from '@velto/shared/protocol/sessions';
import { invoke, listener, type ChannelMap } from './entry.ts';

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
export const messaging = {
  getMessagingConfig: invoke<() => unknown>(C.messaging.GET_CONFIG),
  updateMessagingConfig: invoke<(change: object) => SuccessResult>(C.messaging.UPDATE_CONFIG),
  saveTelegramToken: invoke<Save<string>>(C.messaging.SAVE_TELEGRAM),
  testTelegramToken: invoke<Test<string>>(C.messaging.TEST_TELEGRAM),
  saveDiscordToken: invoke<Save<string>>(C.messaging.SAVE_DISCORD),
  testDiscordToken: invoke<Test<string>>(C.messaging.TEST_DISCORD),
  saveSlackCredentials: invoke<Save<SlackCredentials>>(C.messaging.SAVE_SLACK),
  testSlackCredentials: invoke<Test<SlackCredentials>>(C.messaging.TEST_SLACK),
  saveLarkCredentials: invoke<Save<LarkCredentials>>(C.messaging.SAVE_LARK),
  testLarkCredentials: invoke<Test<LarkCredentials>>(C.messaging.TEST_LARK),
  disconnectMessagingPlatform: invoke<ActOnPlatform>(C.messaging.DISCONNECT),
  forgetMessagingPlatform: invoke<ActOnPlatform>(C.messaging.FORGET),

  generateMessagingPairingCode: invoke<(sessionId: string, platform: string) => PairingCode>(C.messaging.GENERATE_CODE),
  generateMessagingSupergroupCode: invoke<(platform: string) => PairingCode>(C.messaging.GENERATE_SUPERGROUP_CODE),
  getMessagingSupergroup: invoke<() => { chatId: string | number; title: string; capturedAt: number } | null>(
    C.messaging.GET_SUPERGROUP,
  ),
  unbindMessagingSupergroup: invoke<() => SuccessResult>(C.messaging.UNBIND_SUPERGROUP),
  getMessagingBindings: invoke<() => unknown[]>(C.messaging.GET_BINDINGS),
  unbindMessagingSession: invoke<(sessionId: string, platform?: string) => SuccessResult>(C.messaging.UNBIND),
  unbindMessagingBinding: invoke<(bindingId: string) => SuccessResult>(C.messaging.UNBIND_BINDING),
  setMessagingBindingAccess: invoke<
    (bindingId: string, access: { mode: string; allowedSenderIds: string[] }) => SuccessResult
  >(C.messaging.SET_BINDING_ACCESS),

  getMessagingPlatformOwners: invoke<(platform: string) => unknown[]>(C.messaging.GET_PLATFORM_OWNERS),
  setMessagingPlatformOwners: invoke<(platform: string, owners: unknown[]) => unknown[]>(
    C.messaging.SET_PLATFORM_OWNERS,
  ),
  getMessagingPlatformAccessMode: invoke<(platform: string) => 'open' | 'owner-only'>(
    C.messaging.GET_PLATFORM_ACCESS_MODE,
  ),
  setMessagingPlatformAccessMode: invoke<(platform: string, mode: 'open' | 'owner-only') => SuccessResult>(
    C.messaging.SET_PLATFORM_ACCESS_MODE,
  ),
  getMessagingPendingSenders: invoke<(platform?: string) => unknown[]>(C.messaging.GET_PENDING_SENDERS),
  allowMessagingPendingSender: invoke<
    (platform: string, userId: string, entry?: PendingEntryKey) => { owners: unknown[]; bindingId?: string }
  >(C.messaging.ALLOW_PENDING_SENDER),
  dismissMessagingPendingSender: invoke<(platform: string, userId: string, entry?: PendingEntryKey) => SuccessResult>(
    C.messaging.DISMISS_PENDING_SENDER,
  ),

  startWhatsAppConnect: invoke<() => SuccessResult>(C.messaging.WA_START_CONNECT),
  submitWhatsAppPhone: invoke<(phoneNumber: string) => SuccessResult>(C.messaging.WA_SUBMIT_PHONE),
  onMessagingBindingChanged: listener(C.messaging.BINDING_CHANGED),
  onMessagingPendingChanged: listener(C.messaging.PENDING_CHANGED),
  onMessagingPlatformStatus: listener(C.messaging.PLATFORM_STATUS),
  onWhatsAppEvent: listener(C.messaging.WA_UI_EVENT),
} satisfies ChannelMap;
