/*
 * Renders two cards next to each other, one with a prompt that can't be drawn, and checks that the
 * words of both are on the page. The plane state is real, while the commands are an empty object,
 * since nothing gets clicked.
 */
import { cleanup, render, screen } from '@testing-library/react';
import { ReactFlowProvider, type NodeProps } from '@xyflow/react';
import { afterEach, expect, it, vi } from 'vitest';
import { DraggableBlock } from './DraggableBlock.tsx';
import { PlaneCommandsContext } from './plane-commands.ts';
import { createPlaneState, PlaneStateContext } from './plane-state.ts';
import type { CardNode } from './use-flow-elements.ts';

afterEach(cleanup);

it('keeps a card that fails to draw from taking the others along, and shows its words', () => {
  // React logs errors that a boundary catches, which would clutter the output of a passing test.
  vi.spyOn(console, 'error').mockReturnValue();
  const state = createPlaneState();
  // Set before the render, as the cards read the scale when they first draw.
  state.store.set(state.scale, 0.2);
  const drawCard = (id: string, prompt: unknown) => {
    const card = { id, blocks: [{ id, prompt, status: 'idle', enabled: true }], outputs: { [id]: `answer ${id}` } };
    const props = { id, data: { card, width: 300, height: 200 } } as unknown as NodeProps<CardNode>;
    return <DraggableBlock key={id} {...props} />;
  };
  render(
    <ReactFlowProvider>
      <PlaneStateContext value={state}>
        <PlaneCommandsContext value={{} as never}>
          {[drawCard('a', ['broken']), drawCard('b', 'sound')]}
        </PlaneCommandsContext>
      </PlaneStateContext>
    </ReactFlowProvider>,
  );
  // Finding the prompt in the same element as the answer shows that the fallback joined them into
  // one text.
  expect(screen.getByText(/answer a/).textContent).toContain('broken');
  expect(screen.getByText('sound')).toBeDefined();
});
