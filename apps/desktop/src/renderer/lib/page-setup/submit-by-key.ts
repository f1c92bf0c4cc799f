const FIELD = 'input, textarea, [contenteditable=true]';

/** Where there is no form, as Enter in a single line would send it, `data-form` marks what the button belongs to. */
function findSubmitButton(field: Element): HTMLElement | null | undefined {
  const form = field.closest('form');
  if (!form) return field.closest('[data-form]')?.querySelector<HTMLElement>('[type=submit]');
  return [...form.querySelectorAll('button')].find(({ type }) => type === 'submit');
}

/** Ctrl or Cmd with Enter ends a form from all of its fields, also where Enter begins a new line. */
export function submitFormsByKey(): void {
  addEventListener('keydown', (event) => {
    const { key, ctrlKey, metaKey, target, isComposing, repeat, defaultPrevented } = event;
    if (key !== 'Enter' || !(ctrlKey || metaKey) || isComposing || defaultPrevented) return;
    const submit = target instanceof Element && target.matches(FIELD) && findSubmitButton(target);
    if (!submit) return;
    event.preventDefault();
    if (!repeat) submit.click();
  });
}
