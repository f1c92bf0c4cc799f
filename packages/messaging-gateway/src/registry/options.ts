/*
 * Describes what the host application hands to the messaging registry: access to sessions,
 * credentials, folders and platform adapters, and a way to publish events. The optional members
 * are those a host can leave out.
 */
import type { CredentialBackend } from '@velto/shared/credentials/backend';
import type { BroadcastChannel, BroadcastEventMap } from '@velto/shared/protocol/broadcast';
import type { ProxyFor, WhatsAppWorkerOptions } from '../adapters/contract.ts';
import type { PlatformLoaders } from '../adapters/platforms.ts';
import type { MessagingEndpoints } from '../endpoints.ts';
import type { MessagingLogger } from '../logger.ts';
import type { MessagingSessions, StoreAttachment } from '../sessions.ts';

interface WorkspaceTarget {
  to: 'workspace';
  workspaceId: string;
}

/**
 * The channel passed first fixes the type of the remaining arguments, so an event can't be
 * published with another channel's payload.
 */
export type Publish<Target = WorkspaceTarget> = <Channel extends BroadcastChannel>(
  channel: Channel,
  target: Target,
  ...args: BroadcastEventMap[Channel]
) => void;

export interface MessagingRegistryOptions {
  sessionManager: MessagingSessions;
  credentialManager: Pick<CredentialBackend, 'get' | 'set' | 'delete'>;
  storeAttachment: StoreAttachment;
  getMessagingDir(workspaceId: string): string;
  getLegacyMessagingDir?(workspaceId: string): string | undefined;
  whatsapp?: WhatsAppWorkerOptions;
  endpoints?: MessagingEndpoints;
  proxyFor?: ProxyFor;
  platforms: PlatformLoaders;
  logger: MessagingLogger;
  publishEvent: Publish;
}
