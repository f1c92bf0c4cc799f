const RESTS_AFTER_MS = 10_000;

/**
 * The caret stops blinking when nobody writes, as in other desktop programs. Each blink draws the window anew, and
 * would keep the processor awake for as long as the application is in front.
 */
export function restCaret(): void {
  let resting: HTMLElement | null = null;
  let timer: ReturnType<typeof setTimeout>;
  // On the field alone: the property is inherited, so on the root it would have the whole page styled anew.
  const rest = () => {
    resting = document.querySelector<HTMLElement>(':is(input, textarea, [contenteditable]):focus');
    resting?.style.setProperty('caret-animation', 'manual');
  };
  const blink = () => {
    clearTimeout(timer);
    resting?.style.removeProperty('caret-animation');
    resting = null;
    timer = setTimeout(rest, RESTS_AFTER_MS);
  };
  for (const sign of ['keydown', 'pointerdown', 'focusin']) addEventListener(sign, blink, { capture: true });
  blink();
}
