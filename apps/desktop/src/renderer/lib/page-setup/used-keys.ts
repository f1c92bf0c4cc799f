/** Of all others, letters may follow the focus into the field that they are meant for. */
const ENDS_SOMETHING = /^(?:Enter|Escape)$/;

/**
 * A key that closes something is used up. Enter writes and presses only after its handlers have run, in whatever has
 * the focus by then, and a key that is held down goes on there: a name would be taken, and an empty line written into
 * the message behind it, or that message sent.
 */
export function endKeysInPlace(): void {
  let pressedIn: EventTarget | null = null;
  const listen = (event: KeyboardEvent) => {
    if (event.type === 'keydown' && !event.repeat) pressedIn = event.target;
    else if (ENDS_SOMETHING.test(event.key) && event.target !== pressedIn) {
      event.preventDefault();
      event.stopImmediatePropagation();
    }
  };
  for (const type of ['keydown', 'keypress'] as const) addEventListener(type, listen, { capture: true });
}
