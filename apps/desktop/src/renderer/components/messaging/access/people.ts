import type { MessagingPlatformOwnerInfo } from '@velto/shared/protocol/messaging';

type Person = Pick<MessagingPlatformOwnerInfo, 'userId' | 'displayName' | 'username'>;

export const labelOf = ({ displayName, username, userId }: Person): string => displayName || username || userId;

/** Anybody can choose any display name; these two tell who it really is. */
export const identityOf = ({ username, userId }: Person): string =>
  username ? `@${username} · id ${userId}` : `id ${userId}`;
