import { startFakeAnthropic } from '@velto/test-kit/fake-anthropic-server';
import { expect, onTestFinished, test } from 'vitest';
import { askPiModel } from './ask-model.ts';

test('a model that the catalogue lacks is asked under its own name', { timeout: 60_000 }, async () => {
  const fake = await startFakeAnthropic();
  onTestFinished(() => fake.close());
  const question = { piAuthProvider: 'anthropic', model: 'pi/mistyped', apiKey: 'key', timeoutMs: 50_000 };
  expect(await askPiModel({ ...question, baseUrl: fake.url })).toEqual({ success: true });
  expect(fake.requests.map(({ body }) => body.model)).toEqual(['mistyped']);
});
