import type { Said } from '@velto/core/said';

export const PLATFORM_IDS = ['telegram', 'whatsapp', 'lark', 'discord', 'slack'] as const;
export type PlatformId = (typeof PLATFORM_IDS)[number];

export const isKnownPlatform = (value: unknown): value is PlatformId => PLATFORM_IDS.some((id) => id === value);

export type MessagingPlatformAccessMode = 'open' | 'owner-only';
export type MessagingBindingAccessMode = 'inherit' | 'allow-list' | 'open';
export type MessagingPendingRejectReason = 'not-owner' | 'not-on-binding-allowlist';
export type LarkDomain = 'lark' | 'feishu';

export interface MessagingPlatformOwnerInfo {
  userId: string;
  displayName?: string;
  username?: string;
  addedAt: number;
}

/** The Telegram forum whose topics a workspace may bind. */
export interface WorkspaceSupergroup {
  chatId: string;
  title: string;
  capturedAt: number;
}

export interface MessagingPlatformConfig {
  enabled: boolean;
  /** Telegram. */
  owners?: MessagingPlatformOwnerInfo[];
  /** Telegram. */
  accessMode?: MessagingPlatformAccessMode;
  /** Telegram. */
  supergroup?: WorkspaceSupergroup;
  /** Platforms without owners: who redeemed a pairing code, and may therefore start and bind sessions. */
  pairedSenderIds?: string[];
  /** Lark. */
  domain?: LarkDomain;
  /** WhatsApp; on unless switched off. */
  selfChatMode?: boolean;
  /** WhatsApp: the id of the linked account. */
  account?: string;
}

export interface MessagingConfig {
  enabled: boolean;
  platforms: Partial<Record<PlatformId, MessagingPlatformConfig>>;
}

type MessagingPlatformState = 'disconnected' | 'connecting' | 'connected' | 'reconnect_required' | 'error';

export interface MessagingPlatformRuntimeInfo {
  platform: PlatformId;
  configured: boolean;
  connected: boolean;
  state: MessagingPlatformState;
  /** The name of the bot or of the linked account. */
  identity?: string;
  lastError?: string;
  said?: Said;
  updatedAt: number;
}

export interface MessagingConfigInfo extends MessagingConfig {
  runtime: Record<PlatformId, MessagingPlatformRuntimeInfo>;
}

/** A chat, or a topic of one, that talks to a session. */
export interface MessagingBinding {
  id: string;
  workspaceId: string;
  sessionId: string;
  platform: PlatformId;
  channelId: string;
  threadId?: number;
  channelName?: string;
  enabled: boolean;
  createdAt: number;
  accessMode: MessagingBindingAccessMode;
  allowedSenderIds: string[];
}

export interface BindingAccess {
  mode: MessagingBindingAccessMode;
  /** Counts for "allow-list" only. */
  allowedSenderIds?: string[];
  /** The list that the user has changed: another window may have taken somebody out of it meanwhile. */
  basedOn?: string[];
}

/** Somebody who was refused, and whom the user may let in. */
export interface MessagingPendingSenderInfo {
  platform: PlatformId;
  userId: string;
  displayName?: string;
  username?: string;
  lastAttemptAt: number;
  attemptCount: number;
  /** Missing means "not-owner". */
  reason?: MessagingPendingRejectReason;
  bindingId?: string;
  sessionId?: string;
  channelId?: string;
  threadId?: number;
}

/** Tells the attempts of one sender apart. */
export interface PendingEntryKey {
  reason?: MessagingPendingRejectReason;
  bindingId?: string;
}

export interface AllowPendingSenderResult {
  owners: MessagingPlatformOwnerInfo[];
  /** Set when the sender was let into this one chat instead of being made an owner. */
  bindingId?: string;
}

export interface SlackCredentials {
  botToken: string;
  appToken: string;
}

export interface LarkCredentials {
  appId: string;
  appSecret: string;
  domain: LarkDomain;
}

export interface MessagingTestResult {
  success: boolean;
  error?: string;
  said?: Said;
  botName?: string;
  botUsername?: string;
}

export interface PairingCodeResult {
  code: string;
  expiresAt: number;
  botUsername?: string;
}

export type WhatsAppUiEvent =
  | { type: 'qr'; qr: string }
  | { type: 'pairing_code'; code: string }
  | { type: 'connected'; jid?: string; name?: string }
  | { type: 'disconnected'; loggedOut: boolean; reason?: string }
  | { type: 'unavailable'; reason: string; message: string; said?: Said }
  | { type: 'error'; message: string; said?: Said };

/** What stands behind the `messaging` channels. */
export interface IMessagingGatewayRegistry {
  getConfig(workspaceId: string): MessagingConfigInfo;
  updateConfig(workspaceId: string, change: Partial<MessagingConfig>): Promise<void>;
  removeWorkspace(workspaceId: string): Promise<void>;

  testTelegramToken(token: string): Promise<MessagingTestResult>;
  saveTelegramToken(workspaceId: string, token: string): Promise<void>;
  testLarkCredentials(credentials: LarkCredentials): Promise<MessagingTestResult>;
  saveLarkCredentials(workspaceId: string, credentials: LarkCredentials): Promise<void>;
  testDiscordToken(token: string): Promise<MessagingTestResult>;
  saveDiscordToken(workspaceId: string, token: string): Promise<void>;
  testSlackCredentials(credentials: SlackCredentials): Promise<MessagingTestResult>;
  saveSlackCredentials(workspaceId: string, credentials: SlackCredentials): Promise<void>;
  startWhatsAppConnect(workspaceId: string): Promise<void>;
  submitWhatsAppPhone(workspaceId: string, phoneNumber: string): Promise<void>;
  disconnectPlatform(workspaceId: string, platform: PlatformId): Promise<void>;
  forgetPlatform(workspaceId: string, platform: PlatformId): Promise<void>;

  generatePairingCode(workspaceId: string, sessionId: string, platform: PlatformId): PairingCodeResult;
  generateSupergroupPairingCode(workspaceId: string, platform: PlatformId): PairingCodeResult;
  getWorkspaceSupergroup(workspaceId: string): WorkspaceSupergroup | null;
  unbindWorkspaceSupergroup(workspaceId: string): void;

  getBindings(workspaceId: string): MessagingBinding[];
  /** Answers how many bindings were removed. */
  unbindSession(workspaceId: string, sessionId: string, platform?: PlatformId): number;
  unbindBinding(workspaceId: string, bindingId: string): boolean;
  setBindingAccess(workspaceId: string, bindingId: string, access: BindingAccess): void;

  getPlatformOwners(workspaceId: string, platform: PlatformId): MessagingPlatformOwnerInfo[];
  setPlatformOwners(
    workspaceId: string,
    platform: PlatformId,
    owners: MessagingPlatformOwnerInfo[],
    basedOn?: MessagingPlatformOwnerInfo[],
  ): MessagingPlatformOwnerInfo[];
  getPlatformAccessMode(workspaceId: string, platform: PlatformId): MessagingPlatformAccessMode;
  setPlatformAccessMode(workspaceId: string, platform: PlatformId, mode: MessagingPlatformAccessMode): void;
  getPendingSenders(workspaceId: string, platform?: PlatformId): MessagingPendingSenderInfo[];
  dismissPendingSender(workspaceId: string, platform: PlatformId, userId: string, entry?: PendingEntryKey): boolean;
  allowPendingSender(
    workspaceId: string,
    platform: PlatformId,
    userId: string,
    entry?: PendingEntryKey,
  ): AllowPendingSenderResult;
}
