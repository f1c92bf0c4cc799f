import { afterEach, expect, it, vi } from 'vitest';
import { ignoreHastyPresses } from './hasty-presses.ts';

ignoreHastyPresses();
afterEach(() => document.body.replaceChildren());

/** Each press lands on a new button, as the next question's takes the place of the last one's. */
function press(html: string, clicks: readonly (readonly [detail: number, at: number])[]): number[] {
  const act = vi.fn();
  for (const [detail, at] of clicks) {
    document.body.innerHTML = html;
    const button = document.querySelector('button')!;
    button.getAnimations = () => [];
    button.parentElement!.getAnimations = () => [];
    button.addEventListener('click', () => act(at));
    const click = new MouseEvent('click', { bubbles: true, cancelable: true, detail });
    Object.defineProperty(click, 'timeStamp', { value: at });
    button.dispatchEvent(click);
  }
  return act.mock.calls.flat();
}

const QUESTION = '<div class="no-hasty-clicks"><button>Allow</button></div>';

it.each([
  [
    'a question that comes below a quick finger',
    QUESTION,
    [
      [1, 1000],
      [2, 1280],
      [3, 1560],
      [1, 3000],
    ],
    [1000, 3000],
  ],
  [
    'one that comes below a quick key',
    QUESTION,
    [
      [0, 5000],
      [0, 5400],
      [0, 5800],
      [0, 7000],
    ],
    [5000, 7000],
  ],
  [
    'a button with a name',
    '<button>Retry</button>',
    [
      [1, 1],
      [2, 2],
    ],
    [1],
  ],
  [
    'an icon that begins work',
    '<button data-once></button>',
    [
      [1, 1],
      [2, 2],
    ],
    [1],
  ],
  [
    'an icon that steps',
    '<button></button>',
    [
      [1, 1],
      [2, 2],
    ],
    [1, 2],
  ],
] as const)('%s takes the right presses', (_, html, clicks, taken) => {
  expect(press(html, clicks)).toEqual(taken);
});
