// Runs in a window, sent as text like the page script.
// Answers a function that tells whether somebody is in the middle of a word, and so did not mean to leave the window.
export default function () {
  /** Longer, and what is typed after a key that the system keeps to itself, or a tap, would come back into this window. */
  const BETWEEN_LETTERS_MS = 300;
  /** The letters that went elsewhere are missing here when the keys are taken a second time. */
  const BETWEEN_TAKINGS_MS = 3000;
  let wroteAt = -Infinity;
  let returnedAt = -Infinity;

  // Who means to leave presses other keys, or moves the pointer first.
  const follow = ({ type, key, ctrlKey, altKey, metaKey, target }) => {
    const isLetter = type === 'keydown' && key !== 'Enter' && !ctrlKey && !altKey && !metaKey;
    const isText = isLetter && (target.isContentEditable || 'selectionStart' in target);
    wroteAt = isText ? performance.now() : -Infinity;
  };
  for (const name of ['keydown', 'pointermove', 'pointerdown']) addEventListener(name, follow, true);
  addEventListener('focus', () => (returnedAt = performance.now()));

  return () => {
    const now = performance.now();
    return now - wroteAt < (now - returnedAt < BETWEEN_LETTERS_MS ? BETWEEN_TAKINGS_MS : BETWEEN_LETTERS_MS);
  };
}
