/*
 * Follows one automation through `picksOfAutomation` and `blockOfPick`, and checks that its
 * prompt, model and connection reach the block unchanged.
 */
import { expect, it } from 'vitest';
import type { AutomationListItem } from '../../../lib/automations/types.ts';
import { blockOfPick, picksOfAutomation } from './tool-picks.ts';

it('makes a block of an automation that asks the same model of the same connection', () => {
  const action = { type: 'prompt', prompt: 'Sum up the salaries', model: 'small', llmConnection: 'in-house' } as const;
  const automation = { id: 'pay', name: 'Pay', actions: [action] } as unknown as AutomationListItem;
  const { type: _, ...asked } = action;
  const fromTool = { kind: 'automation', slug: 'pay', name: 'Pay' };
  // The strict comparison also counts keys that hold undefined, so the missing `permissionMode`
  // has to be dropped on the way.
  expect(picksOfAutomation(automation).map(blockOfPick)).toStrictEqual([{ fromTool, ...asked }]);
});
