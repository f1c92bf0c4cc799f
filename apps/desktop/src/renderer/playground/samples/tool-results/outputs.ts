/**
 * Holds terminal and search output as ready-made text for the playground. The test run is put
 * together by `suite`, which renders one test file and marks its passes through `green`; the other
 * samples are literal strings. `green` closes with the ANSI reset code, so the colour does not run
 * on into the text that follows.
 */
const green = (text: string) => `\u001B[32m${text}\u001B[0m`;

/**
 * Derives each check's duration from the length of its name, so the output is the same on every
 * load: 'allows five attempts' has 20 characters, and 20 % 17 gives 3 ms.
 */
const suite = (file: string, seconds: number, name: string, checks: string[]) =>
  [
    `${green('PASS')} ${file} (${seconds} s)`,
    `  ${name}`,
    ...checks.map((check) => `    ${green('✓')} ${check} (${check.length % 17} ms)`),
  ].join('\n');

/**
 * The summary at the end is written by hand and must agree with the lists before it: 5 + 5 + 3
 * checks make the 13 tests, in 3 suites.
 */
export const TEST_RUN = [
  '$ npm test',
  suite('src/auth/index.test.ts', 1.2, 'SignIn', [
    'opens a session for the right password',
    'refuses a wrong password',
    'does not tell whether an address is known',
    'asks for a second factor on a new device',
    'ends the session at sign-out',
  ]),
  suite('src/auth/tokens.test.ts', 0.8, 'TokenStore', [
    'stores tokens encrypted',
    'refreshes a token before it expires',
    'shares one refresh among its callers',
    'forgets a revoked token',
    'knows no token of a new account',
  ]),
  suite('src/middleware/rate-limiter.test.ts', 0.3, 'RateLimiter', [
    'allows five attempts',
    'tells how long to wait',
    'counts each key apart',
  ]),
  `Test Suites: 3 passed, 3 total
Tests:       13 passed, 13 total
Snapshots:   0 total
Time:        2.4 s
Ran all test suites.`,
].join('\n\n');

/**
 * A line holds the path, the line number and the matched text. The text may contain colons too, as
 * in the `save` signature, so only the first two of a line separate its parts.
 */
export const SEARCH_MATCHES = `src/auth/index.ts:14:  const token = await tokens.get(accountId);
src/auth/index.ts:31:  await tokens.revoke(accountId);
src/auth/index.ts:48:  await tokens.save(user.id, token);
src/auth/oauth.ts:22:  const token = await exchange(code, verifier);
src/auth/oauth.ts:57:  if (!token.refreshToken) return;
src/auth/tokens.ts:22:  async save(accountId: string, token: Token) {
src/auth/tokens.ts:33:    const token = await this.read(accountId);
src/auth/tokens.ts:40:    return this.refresh(accountId, token);
src/middleware/require-user.ts:9:  const token = readBearer(request);
src/middleware/require-user.ts:10:  if (!token) throw new Unauthorized();`;

export const FILE_LIST = `src/auth/audit-log.ts
src/auth/cipher.ts
src/auth/index.ts
src/auth/oauth.ts
src/auth/sessions.ts
src/auth/tokens.ts
src/auth/types.ts
src/auth/users.ts
src/middleware/rate-limiter.ts
src/middleware/require-user.ts`;

export const FAILED_DEPLOYMENT = `$ npm run deploy

Error: The upload ended with exit code 1
    at upload (scripts/deploy.js:42:11)
    at async main (scripts/deploy.js:78:3)

npm ERR! code ELIFECYCLE
npm ERR! errno 1
npm ERR! shop@1.0.0 deploy: node scripts/deploy.js
npm ERR! Exit status 1
npm ERR!
npm ERR! Failed at the shop@1.0.0 deploy script.

Check that your cloud credentials are set and may write to the bucket.`;
