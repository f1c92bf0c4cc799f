import { expect, it } from 'vitest';
import { withoutShellAccount } from './environment.ts';

const shell = { PATH: '/bin', OPENAI_CUSTOM_HEADERS: 'a: b', ANTHROPIC_AUTH_TOKEN: 'c', AWS_SESSION_TOKEN: 'd' };

it.each([
  ['api_key_with_endpoint', ['PATH', 'AWS_SESSION_TOKEN']],
  ['iam_credentials', ['PATH']],
  ['environment', Object.keys(shell)],
] as const)('a connection with %s inherits %j', (authType, names) => {
  expect(Object.keys(withoutShellAccount(shell, authType))).toEqual(names);
});
