/** From the hand to the view's first move: more than a frame, since a busy window drops some. */
const MOVE_MS = 1000;
const KEYS_UP = new Set(['ArrowUp', 'PageUp', 'Home']);

/** Tells whether a move upwards of this view can be its reader's, who has a wheel, keys, a finger or the scrollbar. */
export function watchReader(view: HTMLElement) {
  let lastAt = -Infinity;
  let isHeld = false;
  const ending = new AbortController();
  const note = () => void (lastAt = performance.now());
  const listen = <Kind extends keyof WindowEventMap>(kind: Kind, hear: (event: WindowEventMap[Kind]) => void) =>
    window.addEventListener(kind, hear, { capture: true, passive: true, signal: ending.signal });
  const isHere = ({ target }: Event) => view.contains(target as Node);

  listen('wheel', (event) => event.deltaY < 0 && isHere(event) && note());
  listen('touchmove', (event) => isHere(event) && note());
  listen('keydown', (event) => {
    const isUp = KEYS_UP.has(event.key) || (event.key === ' ' && event.shiftKey);
    // An empty message passes on the keys that turn a page.
    const isPassedOn = event.key !== 'ArrowUp' && view.parentElement?.contains(event.target as Node);
    // The browser scrolls what was clicked last, even when nothing has the focus.
    if (isUp && (isHere(event) || isPassedOn || event.target === document.body)) note();
  });
  // The Tab key brings what it reaches into view.
  listen('focusin', (event) => isHere(event) && (event.target as Element).matches(':focus-visible') && note());
  // Holding the scrollbar, or a selection that is drawn beyond the edge. Neither tells of its moves.
  listen('pointerdown', (event) => void (isHeld = isHere(event)));
  const letGo = (event: PointerEvent) => {
    // After a click of the wheel the view moves with the pointer.
    if (isHeld && (event.target === view || event.button === 1)) note();
    isHeld = false;
  };
  listen('pointerup', letGo);
  // What is dragged away, or scrolled with a finger, is never let go.
  listen('pointercancel', letGo);
  return {
    isMoving: (): boolean => isHeld || performance.now() - lastAt < MOVE_MS,
    dispose: () => ending.abort(),
  };
}
