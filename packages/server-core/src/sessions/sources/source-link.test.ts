import { addSource, freshWorkspace } from '@velto/shared/sources/source-fixture';
import { markSourceAuthenticated } from '@velto/shared/sources/storage';
import { expect, it } from 'vitest';
import type { ManagedSession } from '../types.ts';
import { SourceLink } from './source-link.ts';

it('ends the pause after a failed refresh when the user signs in outside the chat', async () => {
  const rootPath = freshWorkspace();
  const source = addSource(rootPath, { isAuthenticated: true, api: { baseUrl: 'https://a.test', authType: 'oauth' } });
  const link = new SourceLink({
    id: 'chat',
    workspace: { rootPath },
    enabledSourceSlugs: ['tracker'],
  } as ManagedSession);
  await link.tokens.ensureFreshToken(source);
  await link.apply();
  expect(link.tokens.isInCooldown('tracker')).toBe(true);

  markSourceAuthenticated(rootPath, 'tracker');
  await link.apply();
  expect(link.tokens.isInCooldown('tracker')).toBe(false);
});
