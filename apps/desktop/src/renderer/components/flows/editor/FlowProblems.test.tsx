/*
 * Runs the real validation on a flow with one step and checks which place the list prints: a
 * counted label when the structure itself fails, the path as it came when only a reference is
 * broken.
 */
import { cleanup, render, screen } from '@testing-library/react';
import { validateFlowInput } from '@velto/shared/flows/validation';
import { setupI18n } from '@velto/shared/i18n/setup';
import { initReactI18next } from 'react-i18next';
import { afterEach, beforeAll, expect, test } from 'vitest';
import { FlowProblems } from './FlowProblems.tsx';

beforeAll(() => void setupI18n([initReactI18next]));
afterEach(cleanup);

test.each([
  ['a step by its place', '', 'Step 1'],
  ['a step whose id is a number by that', '${steps.gone.output}', 'steps.1.prompt'],
])('a problem names %s', (_name, prompt, place) => {
  // The step with id "1" sits at position 0, so reading its id as a position would print "Step 2".
  const flow = { id: 'f', title: 'F', description: 'D', steps: [{ id: '1', title: 'Крок 1', prompt }] };
  render(<FlowProblems {...validateFlowInput(flow)} />);
  expect(screen.getByText(place)).toBeTruthy();
});
