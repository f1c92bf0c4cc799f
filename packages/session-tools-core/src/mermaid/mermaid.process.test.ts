/*
 * Checks the Mermaid handler's verdicts with the real parser, including a diagram behind a byte
 * order mark, front matter and a comment.
 */
import { expect, it } from 'vitest';
import { handleMermaidValidate } from '../handlers/validate.ts';

it.each([
  ['\uFEFF---\ntitle: T\n---\n%% note\n\nflowchart TD\n  A[Start<br/>here] --> B{Done?}', true],
  ['sequenceDiagram\n  A->>B: Hello', true],
  ['flowchart TD\n  A[Start --> ', false],
])('judges %j', async (code, valid) => {
  const { content, isError } = await handleMermaidValidate({}, { code });
  const detail = valid ? { message: 'Diagram syntax is valid' } : { error: expect.stringContaining('Parse error') };
  expect(JSON.parse(content[0]!.text)).toMatchObject({ valid, ...detail });
  expect(isError).toBe(!valid);
  // The window that Mermaid needs must stay in the worker thread.
  expect(globalThis).not.toHaveProperty('window');
});
