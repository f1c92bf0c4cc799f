import { tellFailure } from '@velto/shared/i18n/say';
import { messageOf } from '@velto/shared/utils/message-of';
import type { Logger } from '../platform/types.ts';

/** What `work` answers. Where it throws, the log gets the reason below `title`, and the caller as an answer. */
export async function orFailure<T>(logger: Logger, title: string, work: () => T | Promise<T>) {
  try {
    return await work();
  } catch (error) {
    logger.error(`${title}:`, messageOf(error));
    return tellFailure(error);
  }
}
