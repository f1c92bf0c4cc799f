import type { SendMessageKey } from '@velto/shared/config/types';

/** Whether the key sends what is written. `index.html` has a copy, since it draws a field before any module is there. */
export const isSendKey = (event: KeyboardEvent, setting: SendMessageKey = 'enter'): boolean =>
  event.key === 'Enter' &&
  !event.isComposing &&
  (event.metaKey || event.ctrlKey || (setting === 'enter' && !event.shiftKey));
