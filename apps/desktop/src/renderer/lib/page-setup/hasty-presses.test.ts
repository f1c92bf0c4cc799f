/*
 * Sends series of clicks and Enters with set times and checks which of them get through once
 * `ignoreHastyPresses` listens. The clock is `now`, and `shownAt` tells when the present question
 * came; from these two `holds` plays the style's animation, for the document and for the button's
 * parent. Both keep their values from test to test, so each series begins by moving the clock past
 * the hold or by using times far apart.
 */
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest';
import { ignoreHastyPresses } from './hasty-presses.ts';

const HOLD_MS = 500;

/** Of the question that is shown. The style would run it. */
let shownAt = 0;
let now = 0;
const holds = () =>
  now - shownAt < HOLD_MS
    ? [
        {
          animationName: 'ignore-pointer',
          // Whatever value is written, the hold begins again at `now`, so a press that rewinds the
          // animation prolongs the wait.
          set currentTime(_: number) {
            shownAt = now;
          },
        },
      ]
    : [];

let end: () => void;
beforeAll(() => {
  document.getAnimations = holds as never;
  end = ignoreHastyPresses();
});
afterEach(() => document.body.replaceChildren());
afterAll(() => {
  end();
  delete (document as Partial<Document>).getAnimations;
});

/** Answers when a press was taken. Each that is brings the next question, or the same button again. */
function press(html: string, detail: readonly number[], times: readonly number[]): number[] {
  const taken: number[] = [];
  const show = () => {
    document.body.innerHTML = html;
    shownAt = now;
    const button = document.querySelector('button')!;
    button.parentElement!.getAnimations = holds as never;
    button.addEventListener('click', () => {
      taken.push(now);
      show();
    });
  };
  // The first question has then stood for 1000 ms, twice the hold, so the first press meets none.
  now = times[0]! - 2 * HOLD_MS;
  show();
  for (const [index, at] of times.entries()) {
    now = at;
    // A `detail` of 0 marks a click made by key, 1 and 2 the clicks of a double click. A shorter
    // list is repeated, so `[0]` serves all five presses.
    const click = new MouseEvent('click', { bubbles: true, cancelable: true, detail: detail[index % detail.length]! });
    // An event's own time is read-only and comes from the real clock; a property on the object
    // itself hides it.
    Object.defineProperty(click, 'timeStamp', { value: at });
    document.querySelector('button')!.dispatchEvent(click);
  }
  return taken;
}

const QUESTION = '<div class="no-hasty-clicks"><button>Allow</button></div>';

// In the first row 5600 is 600 ms after the press taken at 5000, so it is refused only if the one
// at 5300 renewed the wait. 7000 comes 1100 ms after the last refused press and is taken.
it.each([
  ['a question below a quick key', QUESTION, [0], [5000, 5300, 5600, 5900, 7000], [5000, 7000]],
  ['a button with a name', '<button>Retry</button>', [1, 2], [1, 2], [1]],
  ['an icon that begins work', '<button data-once></button>', [1, 2], [1, 2], [1]],
  ['an icon that steps', '<button></button>', [1, 2], [1, 2], [1, 2]],
])('%s takes the right presses', (_, html, detail, times, taken) => {
  expect(press(html, detail, times)).toEqual(taken);
});

it('a button with a name takes the first of two quick keys, and a form each Enter in its field', () => {
  document.body.innerHTML = '<form><input><button>Add</button></form>';
  const add = vi.fn((event: Event) => event.preventDefault());
  const [field, button] = [document.querySelector('input')!, document.querySelector('button')!];
  button.addEventListener('click', add);
  const pressedTwiceAt = (place: HTMLElement, time: number, keyBetween?: string) => {
    add.mockClear();
    place.focus();
    for (const timeStamp of [time, time + 200]) {
      if (keyBetween) place.dispatchEvent(new KeyboardEvent('keydown', { key: keyBetween, bubbles: true }));
      const click = new MouseEvent('click', { bubbles: true, cancelable: true, detail: 0 });
      button.dispatchEvent(Object.defineProperty(click, 'timeStamp', { value: timeStamp }));
    }
    return add.mock.calls.length;
  };
  // This runs first, at 5000, so that the times keep rising and the three pairs lie seconds apart.
  const escaped = pressedTwiceAt(button, 5000, 'Escape');
  expect([pressedTwiceAt(button, 10_000), pressedTwiceAt(field, 20_000), escaped]).toEqual([1, 2, 2]);
});

it('no Enter of a series that has answered sends the message that has the focus by then', () => {
  document.body.innerHTML = `${QUESTION}<textarea></textarea>`;
  now = shownAt + 2 * HOLD_MS;
  const [button, message] = [document.querySelector('button')!, document.querySelector('textarea')!];
  button.parentElement!.getAnimations = holds as never;
  const send = vi.fn();
  message.addEventListener('keydown', send);
  const at = (timeStamp: number, event: Event) => Object.defineProperty(event, 'timeStamp', { value: timeStamp });
  const enter = (time: number) =>
    message.dispatchEvent(at(time, new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true })));
  button.dispatchEvent(at(now, new MouseEvent('click', { bubbles: true, detail: 0 })));
  // The Enter at 900 is past 500 ms from the click but only 300 from the Enter before it, so it
  // still belongs to the series. The one at 1500 follows after 600 and gets through.
  for (const later of [300, 600, 900]) enter(now + later);
  expect(send).not.toHaveBeenCalled();
  enter(now + 1500);
  expect(send).toHaveBeenCalledOnce();
});
