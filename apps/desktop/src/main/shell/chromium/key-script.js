// Runs in an application window and in its frames, sent as text like the page script.
// Takes the keys with which the browser would print, search, zoom or open its own windows, and its menu.
export default function (isMac, onShortcut) {
  const FUNCTION_KEYS = { F1: null, F3: null, F5: 'reload', F6: null, F7: null, F12: 'dev-tools' };
  const ZOOM_KEYS = { '+': 'zoom-in', '=': 'zoom-in', '-': 'zoom-out', _: 'zoom-out', 0: 'zoom-reset' };
  const EDITING_LETTERS = isMac ? 'ACVXYZHMQ' : 'ACVXYZ';

  /** A shortcut of ours, null for a key that does nothing, undefined for one that keeps its meaning. */
  function meaningOf({ key, keyCode, ctrlKey, metaKey, altKey, shiftKey, repeat }) {
    if (key in FUNCTION_KEYS) return FUNCTION_KEYS[key];
    if (key === 'BrowserRefresh') return 'reload';
    if ((key === 'Escape' && shiftKey) || (key === 'Home' && altKey)) return null;
    // With these two many switch between keyboards, and some type on before they let go.
    if (altKey && shiftKey && !ctrlKey && !isMac && /[A-Z]/.test(String.fromCharCode(keyCode))) return null;
    // Control with Alt is how some keyboards type their third characters.
    if (!(isMac ? metaKey : ctrlKey) || (altKey && !isMac)) return undefined;
    if (key in ZOOM_KEYS) return ZOOM_KEYS[key];
    if (key === 'Delete' && shiftKey) return null;
    // The browser goes by the code, which is a Latin letter on every layout. F4 is its second key for W.
    const letter = key === 'F4' ? 'W' : String.fromCharCode(keyCode);
    if (letter === '0') return 'zoom-reset';
    if (!/[A-Z]/.test(letter)) return undefined;
    if (letter === 'R') return shiftKey ? 'force-reload' : 'reload';
    if (letter === 'I' && (shiftKey || altKey)) return 'dev-tools';
    // Held down it would close one thing after another.
    if (letter === 'W' && !shiftKey && !altKey) return repeat ? null : 'close';
    return (shiftKey || altKey ? 'VZ' : EDITING_LETTERS).includes(letter) ? undefined : null;
  }

  /** After the page's own commands and editors have had the event, also where one of them stops it on its way. */
  function lastInLine(event, act) {
    const listening = new AbortController();
    const look = (heard) => {
      const isLast =
        heard.cancelBubble || (heard.currentTarget === window && heard.eventPhase !== Event.CAPTURING_PHASE);
      if (heard === event && isLast && !event.defaultPrevented) act();
    };
    for (const node of event.composedPath()) {
      for (const capture of [true, false])
        node.addEventListener(event.type, look, { capture, signal: listening.signal });
    }
    setTimeout(() => listening.abort());
  }

  const takeKey = (event) => {
    const meaning = meaningOf(event);
    if (meaning === undefined) return;
    lastInLine(event, () => {
      // While the page is busy the wheel can zoom past us, and only the browser's own key undoes that.
      if (meaning !== 'zoom-reset') event.preventDefault();
      if (meaning) onShortcut(meaning);
    });
  };
  addEventListener('keydown', takeKey, true);
  addEventListener('contextmenu', (event) => lastInLine(event, () => event.preventDefault()), true);

  // A touchpad reports many small turns, which would be a step each. In an enlarged window a wheel's are smaller, too.
  const SMALLEST_NOTCH = 30;
  let turned = 0;
  const zoomByWheel = (event) => {
    if (!event.ctrlKey || event.defaultPrevented) return;
    event.preventDefault();
    turned += event.deltaY;
    if (Math.abs(turned) < SMALLEST_NOTCH) return;
    onShortcut(turned < 0 ? 'zoom-in' : 'zoom-out');
    turned = 0;
  };
  // Only while Control is held, or could be without this page's hearing of it: with such a listener all scrolling waits
  // for the page's scripts.
  const followControl = ({ type, ctrlKey }) => {
    if (ctrlKey || !document.hasFocus()) addEventListener('wheel', zoomByWheel, { passive: false });
    // When the page moves below the pointer, as after each step, the browser makes one up that knows of no key.
    else if (type !== 'pointerover') removeEventListener('wheel', zoomByWheel);
  };
  for (const name of ['keydown', 'keyup', 'pointerover']) addEventListener(name, followControl, true);
  for (const name of ['focus', 'blur']) addEventListener(name, followControl);
}
