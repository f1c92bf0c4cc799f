/*
 * Checks with a faked desktop API that a draft's pictures go out with their content in the first
 * save and without it in the next, even if their names are equal.
 */
import type { SessionDraft } from '@velto/shared/config/types';
import { expect, it, vi } from 'vitest';
import { DraftKeeper } from '../../../lib/drafts/draft-keeper.ts';
import { readFileAsAttachment } from './file-attachments.ts';

it('sends pictures of a draft to the server once, also when web pages gave them one name', async () => {
  const setDraft = vi.fn<(id: string, draft: SessionDraft) => Promise<null>>().mockResolvedValue(null);
  vi.stubGlobal('desktopAPI', { setDraft, getFilePath: () => null });
  const drafts = new DraftKeeper();
  // No path is known for these, so each is given a random one; the name alone could not tell them
  // apart.
  const pictures = ['one', 'other'].map((content) => new File([content], 'image.png', { type: 'image/png' }));
  drafts.setAttachments('a', await Promise.all(pictures.map((picture) => readFileAsAttachment(picture))));
  drafts.flush();
  drafts.setText('a', 'Compare them');
  drafts.flush();
  const sent = setDraft.mock.calls.map(([, { attachments = [] }]) => attachments.map((ref) => Boolean(ref.content)));
  expect(sent).toEqual([
    [true, true],
    [false, false],
  ]);
});
