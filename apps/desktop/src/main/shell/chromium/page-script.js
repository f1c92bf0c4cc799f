// Runs in the page before any script of its own; the shell sends this text to the browser as it stands.
// The page shares its globals with us, so what it must not reach stays inside this closure.
export default function (settings, bridge, takeKeys, followWriter) {
  const call = globalThis[settings.binding];
  delete globalThis[settings.binding];
  if (window !== window.top || location.origin !== settings.origin) return;

  const tell = (kind, data = {}) => call(JSON.stringify({ secret: settings.secret, kind, ...data }));
  const openWindow = window.open.bind(window);
  const subscriptions = new Map();
  const requests = new Map();
  const fileLists = new Map();
  let lastId = 0;
  /** What is told before the bridge is there. */
  let early = [];

  const receive = {
    event(message) {
      if (early) return void early.push(message);
      for (const callback of subscriptions.get(message.channel) ?? []) callback(...message.args);
    },
    answer({ id, result, error }) {
      const request = requests.get(id);
      requests.delete(id);
      if (error === undefined) request?.resolve(result);
      else request?.reject(new Error(error));
    },
    open: ({ url, features }) => void openWindow(url, '_blank', features),
    file: ({ id, index }) => fileLists.get(id)?.[index],
  };
  Object.defineProperty(globalThis, settings.receiver, { value: (message) => receive[message.kind](message) });

  const invoke = (kind, data) => {
    const id = ++lastId;
    return new Promise((resolve, reject) => {
      requests.set(id, { resolve, reject });
      tell(kind, { id, ...data });
    });
  };
  const native = {
    send: (channel, ...args) => tell('send', { channel, args }),
    invoke: (channel, ...args) => invoke('invoke', { channel, args }),
    on(channel, callback) {
      const callbacks = subscriptions.get(channel) ?? new Set();
      subscriptions.set(channel, callbacks.add(callback));
      return () => callbacks.delete(callback);
    },
    async filePaths(files) {
      const list = ++lastId;
      fileLists.set(list, files);
      try {
        return await invoke('file-paths', { list, count: files.length });
      } finally {
        fileLists.delete(list);
      }
    },
  };

  // The window itself can't be asked about focus and place, so every sign of a change makes the shell look again.
  const isWriting = followWriter();
  // Just after it got the focus, a document can say for a moment that it has none, and no event tells the end of that.
  let hasKeys = false;
  addEventListener('focus', () => (hasKeys = true));
  addEventListener('blur', () => (hasKeys = false));
  const tellState = () => tell('state', { focused: hasKeys || document.hasFocus(), isWriting: isWriting() });
  for (const name of ['focus', 'blur', 'resize']) addEventListener(name, () => setTimeout(tellState));
  whenLoaded(() => setTimeout(tellState));
  for (const name of ['visibilitychange', 'mouseenter', 'mouseleave']) document.addEventListener(name, tellState);

  if (settings.isConfined) confine();

  const dark = matchMedia('(prefers-color-scheme: dark)');
  dark.addEventListener('change', () => tell('dark', { dark: dark.matches }));
  const workArea = { x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight };
  tell('started', { dark: dark.matches, workArea });
  whenParsed(() => {
    bridge?.(native);
    const messages = early;
    early = undefined;
    for (const message of messages) receive.event(message);
  });

  /** The page's first field stands by then, and would wait for the bridge. Its modules run only after this. */
  function whenParsed(act) {
    if (document.readyState === 'loading') document.addEventListener('readystatechange', act, { once: true });
    else act();
  }

  /** The first window's page loads before this script comes to it. */
  function whenLoaded(act) {
    if (document.readyState === 'complete') act();
    else addEventListener('load', act);
  }

  /** A sandboxed frame gets a process of its own. Out of sight of the page, which would count its frames. */
  function placeDoorkeeper() {
    const place = document.createElement('div');
    const frame = document.createElement('iframe');
    Object.assign(frame, { name: settings.receiver, srcdoc: ' ', hidden: true });
    frame.sandbox = 'allow-scripts allow-modals';
    place.hidden = true;
    place.attachShadow({ mode: 'closed' }).append(frame);
    document.documentElement.append(place);
  }

  /** Keeps an application window on its own pages, and asks before it closes. */
  function confine() {
    const leave = (url, how) => tell('leave', { url: String(url), how });
    const staysHere = (url) => {
      const { origin, protocol } = new URL(url, location.href);
      return origin === location.origin || protocol === 'about:' || protocol === 'javascript:';
    };
    window.open = (url = '') => {
      if (url) leave(new URL(url, location.href), 'new-window');
      return null;
    };
    navigation.addEventListener('navigate', (event) => {
      if (event.downloadRequest !== null || staysHere(event.destination.url)) return;
      event.preventDefault();
      leave(event.destination.url, 'navigation');
    });
    const followLink = (event) => {
      const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement && node.href);
      if (!link || event.defaultPrevented || event.button > 1) return;
      const newWindow = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey;
      if (!newWindow && ['', '_self', '_top', '_parent'].includes(link.target)) return;
      event.preventDefault();
      leave(link.href, 'new-window');
    };
    addEventListener('click', followLink);
    addEventListener('auxclick', followLink);

    takeKeys(settings.mac, (shortcut) => tell('shortcut', { shortcut }));

    // The shell lets reloads and navigations through and asks the application about a closing window.
    const ask = (event) => event.preventDefault();
    addEventListener('beforeunload', ask);
    receive.kept = () => removeEventListener('beforeunload', ask);
    let left;
    addEventListener('focusout', ({ target }) => (left = target));
    receive.takeKeysBack = () => (window.focus(), left?.focus());
    whenLoaded(() => requestIdleCallback(placeDoorkeeper));
  }
}
