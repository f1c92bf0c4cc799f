import { expect, it } from 'vitest';
import { buildUserMessage } from './user-message.ts';

it.each([
  ['image/jpeg', 'iVBORw0KGgo=', 'image/png'],
  ['image/webp', 'R0lGODlh', 'image/gif'],
  ['image/png', 'dW5rbm93bg==', 'image/png'],
  ['image/svg+xml', 'PHN2Zz4=', undefined],
])('gives a picture that is called %s and begins with %s as %s, and always its place', (mimeType, base64, shownAs) => {
  const attachment = { type: 'image', name: 'a', storedPath: '/a', mimeType, base64 } as const;
  const { message, images } = buildUserMessage([], 'Look', [attachment]);
  expect(images?.map((image) => image.mimeType)).toEqual(shownAs && [shownAs]);
  expect(message).toBe('[Attached image: a]\n[Stored at: /a]\n\nLook');
});
