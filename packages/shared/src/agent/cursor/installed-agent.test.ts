import { expect, test } from 'vitest';
import { parseModelList } from './installed-agent.ts';

test('reads the list that the program prints', () => {
  const printed =
    'Available models\n\nauto - Auto (current, default)\r\n  gpt-5 - GPT-5 - fast (default)\nnot a model\n';
  expect(parseModelList(printed)).toEqual([
    { id: 'auto', name: 'Auto' },
    { id: 'gpt-5', name: 'GPT-5 - fast' },
  ]);
});
