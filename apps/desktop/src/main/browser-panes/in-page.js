// The driver sends each of these to the page as its text, so none may use anything outside itself.

export function isConnected(element) {
  return element.isConnected;
}

export function readField(element) {
  const isField = element.matches('input, textarea, select') || element.isContentEditable;
  const buttons = element.matches('input') && element.form ? element.getRootNode().querySelectorAll(':default') : [];
  const submit = [...buttons].find(({ form, type }) => form === element.form && ['submit', 'image'].includes(type));
  return {
    url: location.href,
    type: isField ? (element.type ?? 'text') : undefined,
    name: element.getAttribute('name') ?? undefined,
    id: element.id,
    takesText: element.matches(':read-write'),
    submitLabel: submit && (submit.ariaLabel || submit.textContent.trim() || submit.value || submit.alt || 'Submit'),
  };
}

/** A press on a button's icon or text is one on the button. */
export function findPressed(element) {
  const pressable = 'a, button, input, label, summary, [role=button], [role=link], [role^=menuitem], [onclick]';
  for (let inner = element; inner; inner = inner.getRootNode().host) {
    const found = inner.closest(pressable);
    if (found) return found.control ?? found;
  }
  return element;
}

/** For what a page uses as a button without saying so. A long text is that of a whole region. */
export function readShortText(element) {
  const text = element.innerText?.trim() ?? '';
  return text.length <= 40 ? text : '';
}

/** The text fields with a value, as far as a script of this document reaches. */
export function findFilledFields() {
  const within = (root) =>
    [...root.querySelectorAll('*')].flatMap((element) => {
      const inner = element.shadowRoot ?? element.contentDocument;
      if (inner) return within(inner);
      const isText = element.matches('input, textarea') && /^(password|text|textarea|tel|number)$/.test(element.type);
      return isText && element.value ? [element] : [];
    });
  return within(document);
}

export function describeFields(fields) {
  return fields.map(({ type, name, id, ariaLabel, labels, placeholder }) => {
    return { type, name, id, label: ariaLabel || labels[0]?.textContent || placeholder };
  });
}

export function emptyFields(fields, indexes) {
  for (const index of indexes) fields[index].value = '';
}

/** The innermost element at a point of this document, or the one that has the focus. */
export function findElement(point, closedRoot) {
  const within = (root) => (point ? root.elementFromPoint(point.x, point.y) : root.activeElement);
  let element = closedRoot ? (within(closedRoot) ?? closedRoot.host) : (within(document) ?? document.documentElement);
  while (element.shadowRoot && within(element.shadowRoot) && within(element.shadowRoot) !== element) {
    element = within(element.shadowRoot);
  }
  return element;
}

export function contentCorner(frame) {
  const { x, y } = frame.getBoundingClientRect();
  return { x: x + frame.clientLeft, y: y + frame.clientTop };
}

export function bringIntoView(element) {
  element.scrollIntoViewIfNeeded(true);
}

/** Brings the element into view and answers its middle, unless a press there would meet something else. */
export function aimAt(element) {
  element.scrollIntoViewIfNeeded(true);
  const [box] = element.getClientRects();
  const point = box && { x: box.x + box.width / 2, y: box.y + box.height / 2 };
  return point && element.contains(element.getRootNode().elementFromPoint(point.x, point.y)) ? point : null;
}

/** Presses at the first point and lets go at the last. Without points it clicks the element's middle. */
export function simulatePointer(element, path) {
  const box = element.getBoundingClientRect();
  const [first, ...rest] = path ?? [{ x: box.x + box.width / 2, y: box.y + box.height / 2 }];
  const init = ({ x, y }, buttons) => {
    const pointer = { pointerId: 1, pointerType: 'mouse', isPrimary: true, buttons, clientX: x, clientY: y };
    return { ...pointer, bubbles: true, cancelable: true, composed: true, view: window, detail: 1 };
  };
  const fire = (target, name, point, buttons) => {
    target.dispatchEvent(new PointerEvent(`pointer${name}`, init(point, buttons)));
    return target.dispatchEvent(new MouseEvent(`mouse${name}`, init(point, buttons)));
  };
  const at = ({ x, y }) => element.getRootNode().elementFromPoint(x, y) ?? element;
  fire(element, 'over', first, 0);
  fire(element, 'move', first, 0);
  if (fire(element, 'down', first, 1)) {
    (element.closest('a, button, input, select, textarea, [tabindex], [contenteditable]') ?? element).focus?.();
  }
  for (const point of rest) fire(at(point), 'move', point, 1);
  if (rest.length > 0) return void fire(at(rest.at(-1)), 'up', rest.at(-1), 0);
  fire(element, 'up', first, 0);
  if (!element.matches(':disabled')) element.dispatchEvent(new PointerEvent('click', init(first, 0)));
}

/** False when keys would go to another element. */
export function focusAndSelect(element) {
  if (!element.matches(':read-write')) return false;
  element.focus();
  if (element.select) element.select();
  else getSelection().selectAllChildren(element);
  return element.getRootNode().activeElement?.contains(element) ?? false;
}

/**
 * Keys would spread "2026-12-31" over month, day and year, make 1250 of "12,50", and move no slider. Null once it is set,
 * undefined where keys do, else how a value has to look.
 */
export function setExactly(element, value) {
  const forms = {
    number: '12.50',
    range: '50',
    date: '2026-12-31',
    month: '2026-12',
    week: '2026-W52',
    time: '14:30',
    'datetime-local': '2026-12-31T14:30',
  };
  const form = element.matches('input:read-write, [type=range]:enabled') ? forms[element.type] : undefined;
  const isNumber = !Number.isNaN(Number(value));
  if (!form || (element.type === 'number' && isNumber)) return undefined;
  if (element.type === 'range' && !isNumber) return form;
  const before = element.value;
  // A framework that watches the element's own setter would take the change for one that it has made itself.
  const { set } = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value');
  element.focus();
  set.call(element, value);
  if (value && !element.value) {
    set.call(element, before);
    return form;
  }
  element.dispatchEvent(new Event('input', { bubbles: true }));
  return null;
}

/** Answers what the field has made of the text; undefined for one that is no plain field. */
export function announceChange(element) {
  element.dispatchEvent(new Event('change', { bubbles: true }));
  return element.value;
}

/** The text of the chosen option; undefined when there is none such, null for an element that is no select. */
export function chooseOption(select, wanted) {
  if (select.localName !== 'select') return null;
  const options = [...select.options].filter(({ disabled }) => !disabled);
  // Pages write "10 kg" with a blank that nobody types.
  const plain = (text) => text.replace(/\s+/g, ' ').trim().toLowerCase();
  const option =
    options.find(({ value }) => value === wanted) ?? options.find(({ label }) => plain(label) === plain(wanted));
  if (!option) return undefined;
  option.selected = true;
  for (const name of ['input', 'change']) select.dispatchEvent(new Event(name, { bubbles: true }));
  return option.label;
}

/** Most pages hide their file field behind a button of their own. */
export function findFileField(element) {
  const field = 'input[type=file]';
  if (element.matches(field)) return element;
  for (let place = element; place; place = place.parentElement) {
    const fields = place.querySelectorAll(field);
    if (fields.length > 0) return fields.length === 1 ? fields[0] : null;
  }
  return null;
}

/** Does what the browser does at a copy, cut or paste, and answers what the clipboard holds then. */
export function useClipboard(element, action, text) {
  const clipboardData = new DataTransfer();
  if (action === 'paste') clipboardData.setData('text/plain', text);
  const event = new ClipboardEvent(action, { clipboardData, bubbles: true, cancelable: true, composed: true });
  if (!element.dispatchEvent(event)) return clipboardData.getData('text/plain');
  if (action === 'paste') {
    document.execCommand('insertText', false, text);
    return text;
  }
  const selected = String(getSelection());
  if (action === 'cut') document.execCommand('delete');
  return selected;
}

/** Applications often scroll a box of their own and not the document. */
export function scrollPage(left, top) {
  const moves = (box) => {
    const { scrollLeft, scrollTop } = box;
    box.scrollBy({ left, top, behavior: 'instant' });
    return box.scrollLeft !== scrollLeft || box.scrollTop !== scrollTop;
  };
  if (document.scrollingElement && moves(document.scrollingElement)) return;
  let box = document.elementFromPoint(innerWidth / 2, innerHeight / 2);
  while (box && !moves(box)) box = box.parentElement;
}

export function readViewport() {
  return { x: scrollX, y: scrollY, width: innerWidth, height: innerHeight };
}

export function findChallengeSignals() {
  const text = document.body?.textContent ?? '';
  const isBare = document.querySelectorAll('a, button, input:not([type=hidden])').length < 10;
  const signs = {
    'cloudflare:title': /^(just a moment|attention required! \| cloudflare)/i.test(document.title),
    'cloudflare:challenge-form': document.querySelector('#challenge-form, #challenge-running, #cf-challenge-running'),
    'text:verification': isBare && /verify(ing)? (that )?you are (a )?human|checking your browser before/i.test(text),
  };
  return Object.keys(signs).filter((name) => signs[name]);
}

/** Frames and scripts hand links of the application to the page on top, where they are judged like its own. */
export function passLinksUp(scheme) {
  const takes = (address) => {
    if (!address?.startsWith?.(`${scheme}:`)) return false;
    if (navigator.userActivation.isActive) window.top.postMessage({ linkOfFrame: address }, '*');
    return true;
  };
  // No event tells of a window that a script opens, in the top frame either.
  window.open = new Proxy(window.open, {
    apply: (open, self, args) => (takes(URL.parse(args[0])?.href) ? null : Reflect.apply(open, self, args)),
  });
  if (window === window.top) return;
  const pass = (event, address) => takes(address) && event.preventDefault();
  addEventListener('click', (event) => pass(event, event.target.closest?.('a')?.href), true);
  globalThis.navigation?.addEventListener('navigate', (event) => pass(event, event.destination.url));
}
