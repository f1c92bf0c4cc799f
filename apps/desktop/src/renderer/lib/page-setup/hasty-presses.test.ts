import { afterEach, expect, it, vi } from 'vitest';
import { ignoreHastyPresses } from './hasty-presses.ts';

ignoreHastyPresses();
afterEach(() => document.body.replaceChildren());

/** Each press lands on a new button, as the next question's takes the place of the last one's. */
function press(html: string, isByKey: boolean, times: readonly number[]): number[] {
  const act = vi.fn();
  for (const [index, at] of times.entries()) {
    document.body.innerHTML = html;
    const button = document.querySelector('button')!;
    button.getAnimations = () => [];
    button.parentElement!.getAnimations = () => [];
    button.addEventListener('click', () => act(at));
    // As the browser counts them.
    const detail = isByKey ? 0 : (index % 3) + 1;
    for (const type of isByKey ? ['click'] : ['pointerdown', 'click']) {
      const event = new MouseEvent(type, { bubbles: true, cancelable: true, detail });
      Object.defineProperty(event, 'timeStamp', { value: at });
      button.dispatchEvent(event);
    }
  }
  return act.mock.calls.flat();
}

const QUESTION = '<div class="no-hasty-clicks"><button>Allow</button></div>';

it.each([
  ['a question that comes below a quick finger', QUESTION, false, [1000, 1280, 1560, 1840, 3000], [1000, 3000]],
  ['one that comes below a quick key', QUESTION, true, [5000, 5400, 5800, 7000], [5000, 7000]],
  ['a button with a name', '<button>Retry</button>', false, [8000, 8200], [8000]],
  ['an icon that begins work', '<button data-once></button>', false, [9000, 9200], [9000]],
  ['an icon that steps', '<button></button>', false, [10_000, 10_200], [10_000, 10_200]],
])('%s takes the right presses', (_, html, detail, times, taken) => {
  expect(press(html, detail, times)).toEqual(taken);
});
