/*
 * Checks that a permission request finds its own tool call: both executing writes share tool and
 * path and differ only in id and content, so matching by path could return the wrong one.
 */
import type { Message } from '@velto/core/index';
import { expect, it } from 'vitest';
import { findRequestedCall } from './use-requested-changes.ts';

const write = (id: string): Message => ({
  id,
  role: 'tool',
  content: '',
  timestamp: 0,
  toolUseId: id,
  toolName: 'Write',
  toolStatus: 'executing',
  toolInput: { file_path: '/a.sh', content: id },
});

it('tells two writes to one file apart', () => {
  const request = { sessionId: 's', requestId: 'r', toolName: 'Write', command: '/a.sh', description: '' };
  const messages = [write('harmful'), write('harmless')];
  expect(findRequestedCall(messages, { ...request, type: 'file_write', toolUseId: 'harmful' })?.id).toBe('harmful');
});
