// Runs in an isolated world of every page of a pane, where the page's scripts can neither see nor change it.
export default function (binding, frameStyle, linkScheme) {
  for (const type of ['pointerdown', 'keydown', 'click', 'beforeprint']) {
    addEventListener(type, ({ isTrusted }) => isTrusted && globalThis[binding]?.(type), true);
  }
  const labelOf = (element) => {
    const button = element?.closest?.('a, button, input, [role=button], [onclick]') ?? element;
    return button?.ariaLabel || button?.innerText?.trim() || button?.value || button?.title || '';
  };
  const tellPress = (element) => globalThis[binding]?.(`pressed ${labelOf(element).slice(0, 200)}`);
  addEventListener('click', (event) => event.isTrusted || tellPress(event.composedPath()[0]), true);
  // A script that sends a form makes the browser say so, as a press does.
  let sentForm = [];
  addEventListener(
    'submit',
    ({ submitter, target }) => {
      sentForm = [...target.elements].filter((element) => !element.disabled);
      tellPress(submitter ?? target.querySelector(':default'));
    },
    true,
  );
  if (window !== window.top) return;
  const layers = new Map();

  function draw(name, styledBoxes) {
    layers.get(name)?.remove();
    if (styledBoxes.length === 0) return;
    const layer = document.createElement('div');
    layer.ariaHidden = 'true';
    layer.style.cssText = 'all: initial; position: fixed; inset: 0; z-index: 2147483647; pointer-events: none';
    const root = layer.attachShadow({ mode: 'closed' });
    for (const [style, text = ''] of styledBoxes) {
      const box = root.appendChild(document.createElement('div'));
      box.style.cssText = `position: absolute; box-sizing: border-box; ${style}`;
      box.textContent = text;
    }
    document.documentElement?.append(layer);
    layers.set(name, layer);
  }

  const labelled = ({ ref, box: { x, y, width, height } }) => [
    [`left: ${x}px; top: ${y}px; width: ${width}px; height: ${height}px; border: 2px solid #e11d48`],
    [`left: ${x}px; top: ${Math.max(0, y - 14)}px; background: #e11d48; color: white; font: 11px/14px sans-serif`, ref],
  ];

  let told = '';
  function tellLook() {
    const look = JSON.stringify({
      title: document.title.slice(0, 500),
      favicon: readIcon(),
      themeColor: readThemeColor(),
    });
    if (look !== told) globalThis[binding]?.(look);
    told = look;
  }

  /**
   * As a small picture, drawn here: in the application's window a few lines of a drawing could stop everything, and other
   * kinds of address lead to the user's files.
   */
  let icon = { address: '', picture: null };
  function readIcon() {
    const address = document.querySelector('link[rel~="icon" i]')?.href ?? '';
    if (address !== icon.address) {
      icon = { address, picture: null };
      if (/^(https?:|data:image\/)/.test(address)) drawIcon(icon).then(tellLookSoon, () => {});
    }
    return icon.picture;
  }

  async function drawIcon(wanted) {
    const image = Object.assign(new Image(), { crossOrigin: 'anonymous', src: wanted.address });
    await image.decode();
    const canvas = Object.assign(document.createElement('canvas'), { width: 32, height: 32 });
    canvas.getContext('2d').drawImage(image, 0, 0, 32, 32);
    wanted.picture = canvas.toDataURL();
  }

  /** A page that changes its title without end must not keep every window of the application drawing. */
  let timer;
  function tellLookSoon() {
    timer ??= setTimeout(() => {
      timer = undefined;
      tellLook();
    }, 200);
  }

  function readThemeColor() {
    const metas = [...document.querySelectorAll('meta[name="theme-color"]')];
    const color = metas.find(({ media }) => !media || matchMedia(media).matches)?.content;
    return color && color.length < 100 && CSS.supports('color', color) ? color : null;
  }

  function watchHead() {
    tellLook();
    const everything = { subtree: true, childList: true, attributes: true, characterData: true };
    if (document.head) new MutationObserver(tellLookSoon).observe(document.head, everything);
  }

  if (document.readyState === 'loading') addEventListener('DOMContentLoaded', watchHead);
  else watchHead();
  addEventListener('pageshow', () => {
    told = '';
    tellLook();
  });
  addEventListener('focus', ({ isTrusted }) => isTrusted && globalThis[binding]?.('focus'));

  /** The browser would ask about a foreign program. A page that nobody touched opens nothing. */
  function takeLink(event, address) {
    if (!address?.startsWith?.(`${linkScheme}:`)) return;
    event.preventDefault();
    if (navigator.userActivation.isActive) globalThis[binding]?.(address);
  }
  addEventListener('click', (event) => takeLink(event, event.target.closest?.('a')?.href), true);
  globalThis.navigation?.addEventListener('navigate', (event) => takeLink(event, event.destination.url));
  addEventListener('message', (event) => takeLink(event, event.data?.linkOfFrame));

  globalThis.pane = {
    showFrame: (isShown) => draw('frame', isShown ? [[`inset: 0; ${frameStyle}`]] : []),
    showLabels: (labels) => draw('labels', labels.flatMap(labelled)),
    hasFocus: () => document.hasFocus(),
    freeForm() {
      for (const element of sentForm) element.disabled = false;
    },
  };
}
