// Shows a dialog of the shell in a page and answers what the user chose. Sent to the browser as it stands.
// It lives in a closed shadow root: the page's styles don't reach it, and the page's code can't press its buttons.
export default function (request) {
  if (request.kind === 'files') return chooseFiles(request);
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(`
    dialog { font: 14px/1.5 Inter, system-ui, sans-serif; color: light-dark(#1c1b1f, #ecebf0);
      background: light-dark(#fff, #2b292e); border: 1px solid light-dark(#0001, #fff2); border-radius: 12px;
      box-shadow: 0 16px 48px #0004; padding: 20px; width: min(420px, calc(100vw - 64px)); box-sizing: border-box; }
    dialog::backdrop { background: #0006; }
    h2 { font-size: 15px; font-weight: 600; margin: 0 0 4px; overflow-wrap: anywhere; }
    p { margin: 0; white-space: pre-wrap; overflow-wrap: anywhere; max-height: 50vh; overflow: auto; }
    .detail { color: light-dark(#000a, #fffa); margin-top: 4px; }
    .error { color: light-dark(#b3261e, #f2b8b5); margin-top: 6px; }
    input { font: inherit; color: inherit; width: 100%; box-sizing: border-box; margin-top: 12px; padding: 7px 10px;
      background: light-dark(#0000000a, #ffffff14); border: 1px solid light-dark(#0002, #fff2); border-radius: 8px; }
    footer { display: flex; flex-wrap: wrap; justify-content: flex-end; gap: 8px; margin-top: 20px; }
    button { font: inherit; font-weight: 500; color: inherit; padding: 6px 14px; border-radius: 8px; cursor: pointer;
      background: light-dark(#0000000d, #ffffff1a); border: 0; }
    button:hover { background: light-dark(#0000001a, #ffffff29); }
    button.main { background: light-dark(#1c1b1f, #ecebf0); color: light-dark(#fff, #1c1b1f); }
    :focus-visible { outline: 2px solid light-dark(#5b6cff, #9aa5ff); outline-offset: 2px; }
  `);

  const dark = document.documentElement.classList.contains('dark');
  const host = document.createElement('div');
  // Else the page would take letters that are typed in here for the message below.
  host.dataset.overlayOpen = 'true';
  host.style.colorScheme = dark ? 'dark' : 'light';
  const root = host.attachShadow({ mode: 'closed' });
  root.adoptedStyleSheets = [sheet];
  const add = (parent, tag, text, className) => {
    const element = document.createElement(tag);
    if (text) element.textContent = text;
    if (className) element.className = className;
    parent.append(element);
    return element;
  };

  const dialog = add(root, 'dialog');
  dialog.setAttribute('role', 'alertdialog');
  const heading = add(dialog, 'h2', request.title || request.message);
  heading.id = 'heading';
  dialog.setAttribute('aria-labelledby', heading.id);
  if (request.title && request.title !== request.message) add(dialog, 'p', request.message);
  if (request.detail) add(dialog, 'p', request.detail, 'detail');
  const input = request.kind === 'text' ? add(dialog, 'input') : null;
  if (input) input.value = request.value;
  if (request.error) add(dialog, 'p', request.error, 'error');
  const footer = add(dialog, 'footer');

  return new Promise((resolve) => {
    const finish = (button) => {
      host.remove();
      resolve({ button, text: input?.value ?? '' });
    };
    const buttons = request.buttons.map((label, index) => {
      const button = add(footer, 'button', label, index === request.defaultId ? 'main' : '');
      button.addEventListener('click', () => finish(index));
      return button;
    });
    input?.addEventListener('keydown', (event) => event.key === 'Enter' && finish(request.defaultId));
    // The application's own shortcuts must not act behind the dialog.
    dialog.addEventListener('keydown', (event) => event.stopPropagation());
    dialog.addEventListener('cancel', () => finish(request.cancelId));
    document.documentElement.append(host);
    dialog.showModal();
    (input ?? buttons[request.defaultId])?.focus();
    input?.select();
  });

  function chooseFiles({ multiple, accept }) {
    const picker = document.createElement('input');
    Object.assign(picker, { type: 'file', multiple, accept, hidden: true });
    // Outside of the document it would be forgotten while its dialog is open, and the choice with it.
    document.documentElement.append(picker);
    return new Promise((resolve) => {
      picker.addEventListener('change', () => resolve([...picker.files]));
      picker.addEventListener('cancel', () => resolve([]));
      picker.click();
    }).finally(() => picker.remove());
  }
}
