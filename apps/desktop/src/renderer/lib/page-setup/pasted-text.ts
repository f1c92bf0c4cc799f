import { withoutUnseen } from '@velto/shared/utils/escape-hidden';

/**
 * A page can put words on the clipboard that nobody sees, and an agent would take them for the user's own. The composer
 * marks them. A plain field can't, so they stay out of it.
 */
export function keepOutUnseenWords(): void {
  addEventListener(
    'beforeinput',
    (event) => {
      const { data, inputType, target } = event;
      const isForeign = inputType === 'insertFromPaste' || inputType === 'insertFromDrop';
      if (!isForeign || !data || !(target as Element).matches('input, textarea')) return;
      const seen = withoutUnseen(data);
      if (seen === data) return;
      event.preventDefault();
      // As an edit of the user, which can be undone. "insertText" takes seconds for a thousand lines.
      document.execCommand('insertHTML', false, seen.replaceAll('&', '&amp;').replaceAll('<', '&lt;'));
    },
    { capture: true },
  );
}
