import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { beforeEach, expect, it, vi } from 'vitest';
import {
  clearWorkspaceConversation,
  loadWorkspaceConversation,
  loadWorkspacePlan,
  saveWorkspaceConversation,
  saveWorkspacePlan,
} from './conversations.ts';
import { deleteSessionDraft, getAllSessionDrafts, getSessionDraft, setSessionDraft } from './drafts.ts';
import { DRAFTS_FILE } from './paths.ts';
import type { SessionDraft } from './types.ts';

let folder: string;
beforeEach(() => {
  vi.spyOn(console, 'warn').mockReturnValue();
  folder = freshConfigFolder();
});

const pasted = { path: 'pasted.png', name: 'pasted.png' };
const content = { type: 'image', mimeType: 'image/png', size: 3, base64: 'AAAA' } as const;

it('keeps a draft until it is empty', () => {
  const draft: SessionDraft = {
    text: '',
    attachments: [
      { path: '/a/b.txt', name: 'b.txt' },
      { ...pasted, content },
    ],
  };
  setSessionDraft('one', draft);
  setSessionDraft('two', { text: 'Hello', attachments: [] });
  expect(getAllSessionDrafts()).toEqual({ one: draft, two: { text: 'Hello' } });
  setSessionDraft('one', { text: '' });
  deleteSessionDraft('two');
  expect(getAllSessionDrafts()).toEqual({});
  expect(getSessionDraft('constructor')).toBeNull();
});

it.each([
  { text: 5 },
  { text: 'x', attachments: [pasted] },
  { text: 'x', attachments: [{ ...pasted, content: { ...content, type: 'video' } }] },
  { text: 'x', attachments: {} },
])('leaves out a stored draft that is not whole: %j', (bad) => {
  writeFileSync(DRAFTS_FILE, JSON.stringify({ drafts: { bad, good: { text: 'x' } } }));
  expect(getAllSessionDrafts()).toEqual({ good: { text: 'x' } });
});

it('keeps a copy of a file it cannot read', () => {
  writeFileSync(DRAFTS_FILE, '{"drafts": {"a": {"text": "long work"');
  setSessionDraft('b', { text: 'x' });
  const copy = readdirSync(folder).find((name) => name.startsWith('drafts.json.unreadable-'))!;
  expect(readFileSync(join(folder, copy), 'utf8')).toContain('long work');
});

it('saves a conversation without the one tool input that cannot be written', () => {
  const log = vi.spyOn(console, 'error').mockReturnValue();
  const toolInput: Record<string, unknown> = {};
  toolInput.self = toolInput;
  const messages = [{ type: 'user' }, { type: 'tool', toolName: 'Read', toolInput }];
  saveWorkspaceConversation('ws_1', messages, { input: 1 });
  expect(loadWorkspaceConversation('ws_1')?.messages).toEqual([
    messages[0],
    { ...messages[1], toolInput: { error: '[non-serializable input]' } },
  ]);
  expect(log).toHaveBeenCalledWith(expect.stringContaining('in message 1 toolInput (tool: Read), keys: self'));
});

it('keeps conversations and plans apart by workspace', () => {
  saveWorkspacePlan('ws_1', { steps: ['a'] });
  saveWorkspaceConversation('ws_1', [{ type: 'user' }], null);
  clearWorkspaceConversation('ws_1');
  expect([loadWorkspaceConversation('ws_1'), loadWorkspacePlan('ws_1'), loadWorkspacePlan('ws_2')]).toEqual([
    null,
    { steps: ['a'] },
    null,
  ]);
});
