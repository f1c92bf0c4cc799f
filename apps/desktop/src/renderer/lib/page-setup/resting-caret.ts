const RESTS_AFTER_MS = 10_000;

/**
 * The caret stops blinking when nobody writes, as in other desktop programs. Each blink draws the window anew, and
 * would keep the processor awake for as long as the application is in front.
 */
export function restCaret(): void {
  const { style } = document.documentElement;
  let timer: ReturnType<typeof setTimeout>;
  const blink = () => {
    clearTimeout(timer);
    style.removeProperty('caret-animation');
    timer = setTimeout(() => style.setProperty('caret-animation', 'manual'), RESTS_AFTER_MS);
  };
  for (const sign of ['keydown', 'pointerdown', 'focusin']) addEventListener(sign, blink, { capture: true });
  blink();
}
