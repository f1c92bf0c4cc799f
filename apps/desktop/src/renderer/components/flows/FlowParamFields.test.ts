/*
 * Checks that a form's initial values, once coerced, tell a default of null from a real one.
 */
import type { FlowParam } from '@velto/shared/flows/spec';
import { expect, it } from 'vitest';
import { coerceParams, initialParamValues } from '../entities/flows/FlowParamFields.tsx';

it('a default of null is none, as in the run', () => {
  // The 0 is falsy too but has to survive, while topic is left out without an error.
  const params: FlowParam[] = [
    { name: 'topic', type: 'string', default: null },
    { name: 'count', type: 'number', default: 0 },
  ];
  expect(coerceParams(params, initialParamValues(params))).toEqual({ coerced: { count: 0 }, errors: {} });
});
