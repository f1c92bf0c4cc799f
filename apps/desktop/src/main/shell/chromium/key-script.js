// Runs in an application window, sent as text like the page script.
// Takes the keys with which the browser would print, search, zoom or open its own windows.
export default function (isMac, onShortcut) {
  const FUNCTION_KEYS = { F1: null, F3: null, F5: 'reload', F6: null, F7: null, F12: 'dev-tools' };
  const ZOOM_KEYS = { '+': 'zoom-in', '=': 'zoom-in', '-': 'zoom-out', _: 'zoom-out', 0: 'zoom-reset' };
  const EDITING_LETTERS = isMac ? 'ACVXYZHMQ' : 'ACVXYZ';

  /** A shortcut of ours, null for a key that does nothing, undefined for one that keeps its meaning. */
  function meaningOf({ key, keyCode, ctrlKey, metaKey, altKey, shiftKey }) {
    if (key in FUNCTION_KEYS) return FUNCTION_KEYS[key];
    if ((key === 'Escape' && shiftKey) || (key === 'Home' && altKey)) return null;
    // Control with Alt is how some keyboards type their third characters.
    if (!(isMac ? metaKey : ctrlKey) || (altKey && !isMac)) return undefined;
    if (key in ZOOM_KEYS) return ZOOM_KEYS[key];
    if (key === 'Delete' && shiftKey) return null;
    // The browser goes by the code, which is a Latin letter on every layout.
    const letter = String.fromCharCode(keyCode);
    if (letter === '0') return 'zoom-reset';
    if (!/[A-Z]/.test(letter)) return undefined;
    if (letter === 'R') return shiftKey ? 'force-reload' : 'reload';
    if (letter === 'I' && (shiftKey || altKey)) return 'dev-tools';
    return (shiftKey || altKey ? 'VZ' : EDITING_LETTERS).includes(letter) ? undefined : null;
  }

  // Last in line: the page's own commands and editors have had the key.
  addEventListener('keydown', (event) => {
    const meaning = event.defaultPrevented ? undefined : meaningOf(event);
    if (meaning === undefined) return;
    event.preventDefault();
    if (meaning) onShortcut(meaning);
  });

  const zoomByWheel = (event) => {
    if (!event.ctrlKey || event.defaultPrevented) return;
    event.preventDefault();
    if (event.deltaY !== 0) onShortcut(event.deltaY < 0 ? 'zoom-in' : 'zoom-out');
  };
  // Only while Control is held: with such a listener all scrolling waits for the page's scripts.
  const followControl = ({ ctrlKey }) => {
    if (ctrlKey) addEventListener('wheel', zoomByWheel, { passive: false });
    else removeEventListener('wheel', zoomByWheel);
  };
  for (const name of ['keydown', 'keyup', 'pointerover']) addEventListener(name, followControl, true);
}
