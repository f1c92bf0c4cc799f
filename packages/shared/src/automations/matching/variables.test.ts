/*
 * Checks which fields of an agent's raw event become variables, and how they are escaped.
 */
import { expect, it } from 'vitest';
import { buildEnvFromSdkInput } from './variables.ts';

it("makes variables of the fields that belong to an agent's event, fit for a shell", () => {
  // The empty `error` is skipped, and `prompt` is not among the fields of this event.
  const input = { tool_name: 'Bash', tool_input: { command: '$(id)' }, error: '', prompt: 'of another event' };
  const variables = buildEnvFromSdkInput('PostToolUseFailure', input);
  expect(variables.VELTO_TOOL_NAME).toBe('Bash');
  expect(variables.VELTO_TOOL_INPUT).toBe(String.raw`{\"command\":\"\$(id)\"}`);
  expect(variables).not.toHaveProperty('VELTO_ERROR');
  expect(variables).not.toHaveProperty('VELTO_PROMPT');
});
