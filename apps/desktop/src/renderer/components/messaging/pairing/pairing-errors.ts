import { i18n } from '@velto/shared/i18n/instance';
import type { PlatformId } from '@velto/shared/protocol/messaging';
import { PLATFORMS } from '../../entities/platforms/MessagingPlatformIcon.tsx';

/** Why no pairing code was issued, in words that say what to do next. */
export function classifyMessagingError(message: string, platform: PlatformId): string {
  if (/not connected|no adapter|not configured/i.test(message)) {
    return i18n.t('toast.messagingNotConfigured', { platform: PLATFORMS[platform].name });
  }
  return /rate.?limit/i.test(message) ? i18n.t('toast.messagingRateLimited') : message;
}
