import { expect, it } from 'vitest';
import { createKeyForm, selectPreset } from './key-form.ts';
import { submitKeyForm } from './submit-helpers.ts';

it.each(['anthropic', 'pi', 'openai', 'google'] as const)('the mode %s needs nothing but a key', (mode) => {
  expect(submitKeyForm(createKeyForm(mode, { apiKey: ' key ' }))).toEqual({ apiKey: 'key' });
});

it("takes a preset's address from the list of its mode", () => {
  const form = selectPreset(createKeyForm('pi'), 'openrouter');
  expect(submitKeyForm(form)).toMatchObject({ baseUrl: 'https://openrouter.ai/api' });
  expect(submitKeyForm(selectPreset(form, 'custom'))).toMatchObject({ field: 'baseUrl' });
});
