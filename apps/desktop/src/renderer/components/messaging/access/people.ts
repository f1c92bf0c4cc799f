import type { MessagingPlatformOwnerInfo } from '@velto/shared/protocol/messaging';
import { escapeToLine } from '@velto/ui';

type Person = Pick<MessagingPlatformOwnerInfo, 'userId' | 'displayName' | 'username'>;

export const labelOf = ({ displayName, username, userId }: Person): string =>
  escapeToLine(displayName || username || userId);

/** Anybody can choose any display name; these two tell who it really is. */
export const identityOf = ({ username, userId }: Person): string =>
  escapeToLine(username ? `id ${userId} · @${username}` : `id ${userId}`);
