/*
 * Runs the validator on small texts and paths and compares the whole result, so a missing or extra
 * warning fails a case.
 */
import { expect, it } from 'vitest';
import { ConfigValidator } from './config-validator.ts';

const validator = new ConfigValidator();

it.each<[string, string, object]>([
  ['a.JSON', '{"a": 1,}', { valid: false, errors: [expect.stringMatching(/\(line 1,? column 9\)$/)] }],
  ['a.md', '{', { valid: true }],
  ['a.toml', '[a] # note', { valid: false, warnings: ['Line 1: Possibly malformed section header: [a] # note'] }],
  ['a.toml', '[a]\nb = 1', { valid: true }],
  ['a.yml', 'a:\nb: 1', { valid: true, warnings: ["Line 1: Mapping key 'a:' has no nested content"] }],
  ['a.yml', 'a:\n  b: 1', { valid: true }],
])('checks the format of %s with %j', (path, text, expected) => {
  // In the JSON case the stray brace sits at offset 8, hence column 9. The optional comma in the
  // pattern accepts the engine's own wording as well as the validator's.
  expect(validator.validateContent(path, text)).toEqual(expected);
});

it('knows the files of the application', () => {
  expect(validator.isVeltoAgentConfig('C:\\Users\\me\\.velto\\workspaces\\a\\permissions.json')).toBe(true);
  // One folder too many between the workspaces folder and the file is enough for a no.
  expect(validator.isVeltoAgentConfig('/home/me/.velto/workspaces/a/b/permissions.json')).toBe(false);
});
