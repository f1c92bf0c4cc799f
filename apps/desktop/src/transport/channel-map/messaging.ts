/*
 * Tabulates the requests and events that connect chat platforms to sessions. Telegram, Discord,
 * Slack and Lark each have a save and a test request, while WhatsApp has a start, a phone step and
 * an event listener of its own. Bindings, pending senders and platform status each have a
 * listener, so a page can follow them without asking again.
 */
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import { invoke, listener, type ChannelMap } from './entry.ts';

/**
 * Three channels here unbind, and they are easily confused: `UNBIND` serves the session,
 * `UNBIND_BINDING` the single binding and `UNBIND_SUPERGROUP` the supergroup. Exchanging two of
 * them would still compile, because each value stays a valid entry and the set of channels that
 * `index.ts` compares stays the same.
 */
export const messaging = {
  getMessagingConfig: invoke(C.messaging.GET_CONFIG),
  updateMessagingConfig: invoke(C.messaging.UPDATE_CONFIG),
  saveTelegramToken: invoke(C.messaging.SAVE_TELEGRAM),
  testTelegramToken: invoke(C.messaging.TEST_TELEGRAM),
  saveDiscordToken: invoke(C.messaging.SAVE_DISCORD),
  testDiscordToken: invoke(C.messaging.TEST_DISCORD),
  saveSlackCredentials: invoke(C.messaging.SAVE_SLACK),
  testSlackCredentials: invoke(C.messaging.TEST_SLACK),
  saveLarkCredentials: invoke(C.messaging.SAVE_LARK),
  testLarkCredentials: invoke(C.messaging.TEST_LARK),
  disconnectMessagingPlatform: invoke(C.messaging.DISCONNECT),
  forgetMessagingPlatform: invoke(C.messaging.FORGET),

  generateMessagingPairingCode: invoke(C.messaging.GENERATE_CODE),
  generateMessagingSupergroupCode: invoke(C.messaging.GENERATE_SUPERGROUP_CODE),
  getMessagingSupergroup: invoke(C.messaging.GET_SUPERGROUP),
  unbindMessagingSupergroup: invoke(C.messaging.UNBIND_SUPERGROUP),
  getMessagingBindings: invoke(C.messaging.GET_BINDINGS),
  unbindMessagingSession: invoke(C.messaging.UNBIND),
  unbindMessagingBinding: invoke(C.messaging.UNBIND_BINDING),
  setMessagingBindingAccess: invoke(C.messaging.SET_BINDING_ACCESS),

  getMessagingPlatformOwners: invoke(C.messaging.GET_PLATFORM_OWNERS),
  setMessagingPlatformOwners: invoke(C.messaging.SET_PLATFORM_OWNERS),
  getMessagingPlatformAccessMode: invoke(C.messaging.GET_PLATFORM_ACCESS_MODE),
  setMessagingPlatformAccessMode: invoke(C.messaging.SET_PLATFORM_ACCESS_MODE),
  getMessagingPendingSenders: invoke(C.messaging.GET_PENDING_SENDERS),
  allowMessagingPendingSender: invoke(C.messaging.ALLOW_PENDING_SENDER),
  dismissMessagingPendingSender: invoke(C.messaging.DISMISS_PENDING_SENDER),

  startWhatsAppConnect: invoke(C.messaging.WA_START_CONNECT),
  submitWhatsAppPhone: invoke(C.messaging.WA_SUBMIT_PHONE),
  onMessagingBindingChanged: listener(C.messaging.BINDING_CHANGED),
  onMessagingPendingChanged: listener(C.messaging.PENDING_CHANGED),
  onMessagingPlatformStatus: listener(C.messaging.PLATFORM_STATUS),
  onWhatsAppEvent: listener(C.messaging.WA_UI_EVENT),
} satisfies ChannelMap;
