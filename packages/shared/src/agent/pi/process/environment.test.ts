/*
 * Checks which variables of one sample shell the agent inherits under three ways of signing in,
 * and which differences its commands are given to undo.
 */
import { expect, it } from 'vitest';
import { backToShell, withoutShellAccount } from './environment.ts';

const shell = {
  PATH: '/bin',
  HTTPS_PROXY: 'http://proxy',
  AZURE_OPENAI_DEPLOYMENT_NAME_MAP: 'a=b',
  GOOGLE_GENAI_USE_VERTEXAI: 'true',
  OPENAI_CUSTOM_HEADERS: 'a: b',
  ANTHROPIC_AUTH_TOKEN: 'c',
  AWS_REGION: 'eu-west-1',
  AWS_SESSION_TOKEN: 'd',
};
/**
 * The deployment map passes although it begins like a vendor's variable. The order is that of
 * `shell`, since the key lists are compared in order.
 */
const plain = ['PATH', 'HTTPS_PROXY', 'AZURE_OPENAI_DEPLOYMENT_NAME_MAP', 'AWS_REGION'];

it.each([
  ['api_key_with_endpoint', [...plain, 'AWS_SESSION_TOKEN']],
  ['iam_credentials', plain],
  ['environment', Object.keys(shell)],
] as const)('a connection with %s inherits %j', (authType, names) => {
  expect(Object.keys(withoutShellAccount(shell, authType))).toEqual(names);
});

it("commands get the shell's variables back, and none of the connection's", () => {
  // PATH is equal on both sides and so is left out; the secret key exists only here and becomes
  // null.
  const agent = { PATH: '/bin', AWS_PROFILE: 'connection', AWS_SECRET_ACCESS_KEY: 'secret' };
  const variables = backToShell({ PATH: '/bin', AWS_PROFILE: 'own', OPENAI_API_KEY: 'own' }, agent);
  expect(variables).toEqual({ AWS_PROFILE: 'own', OPENAI_API_KEY: 'own', AWS_SECRET_ACCESS_KEY: null });
});
