import { withinLimit } from '@velto/shared/utils/within-limit';

/** Slack and Lark send a message again that is not acknowledged within three seconds. */
const PATIENCE_MS = 2000;

/**
 * Settles when a message is with its session, or takes long. Only then its platform may hear that it has arrived: what
 * a crash cuts off before that, it sends again.
 */
export const handledSoon = (handling: Promise<void>): Promise<void> =>
  withinLimit(PATIENCE_MS, 'It takes long', handling).catch(() => {});
