import { expect, it } from 'vitest';
import { getSourceCredentialManager } from '../../sources/credential-manager.ts';
import { addSource, freshWorkspace } from '../../sources/source-fixture.ts';
import { createSourceServices } from './source-services.ts';

it('tests a local server with the key just written into its file, and does not repeat that key', async () => {
  const script = `const key = process.env.API_KEY;
    process.stderr.write(key.length + ' letters: ' + key);
    process.stdin.once('data', () => process.exit(1));`;
  const root = freshWorkspace();
  const source = addSource(root, {
    mcp: { transport: 'stdio', command: process.execPath, args: ['-e', script], env: { API_KEY: 'the-new-key' } },
  });
  await getSourceCredentialManager().saveEnvSecrets(source, { API_KEY: 'old-key' });
  const { error } = await createSourceServices(root).validateStdioMcpConnection(source);
  expect(error).toContain('11 letters: [REDACTED]');
});
