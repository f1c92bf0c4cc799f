import { act, cleanup, render } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { toast, Toaster } from './toaster.tsx';

afterEach(cleanup);

it('draws the beginning of what a server answered at endless length', async () => {
  const { findByText } = render(<Toaster />);
  act(() => void toast.error('Not signed in', { description: `Refused: ${'<td>'.repeat(100_000)}` }));
  await findByText('Not signed in');
  expect((await findByText(/^Refused: <td>/)).textContent.length).toBeLessThan(5000);
  act(() => toast.dismiss());
});
