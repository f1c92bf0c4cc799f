import {
  deleteSessionDraft,
  getAllSessionDrafts,
  getSessionDraft,
  haveSameAttachments,
  isSessionDraftClosed,
  setSessionDraft,
} from '@velto/shared/config/drafts';
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import { mergeTexts } from '@velto/shared/utils/merge-texts';
import type { RpcServer } from '../../transport/types.ts';
import type { HandlerDeps } from '../deps.ts';

/** After a broken line a window can't know which of its texts is stored, and names them all, the safest one first. */
const findBase = (texts: readonly string[], current: string): string | undefined =>
  texts.includes(current) ? current : (texts.findLast((text) => current.startsWith(text)) ?? texts[0]);

export function registerDraftHandlers(server: RpcServer, sessionManager: HandlerDeps['sessionManager']): void {
  server.handle(C.drafts.GET, (_context, sessionId) => getSessionDraft(sessionId));
  server.handle(C.drafts.GET_ALL, () => getAllSessionDrafts());
  server.handle(C.drafts.DELETE, (_context, sessionId) => deleteSessionDraft(sessionId));
  server.handle(C.drafts.SET, async ({ clientId }, sessionId, draft, changedTexts) => {
    if (isSessionDraftClosed(sessionId)) return null;
    const before = getSessionDraft(sessionId);
    const current = before?.text ?? '';
    // Another window may have written since this one last heard of the draft.
    const text = mergeTexts(findBase(changedTexts ?? [], current) ?? current, current, draft.text);
    const written = setSessionDraft(sessionId, { ...draft, text });
    const told = haveSameAttachments(before, getSessionDraft(sessionId)) ? [text] : [];
    server.push(C.drafts.CHANGED, { to: 'all', exclude: clientId }, sessionId, ...told);
    if (text) void sessionManager.expectMessage(sessionId);
    await written;
    // With what came during the write, of which the window takes no notice while it waits.
    const now = getSessionDraft(sessionId)?.text ?? '';
    return now === draft.text ? null : now;
  });
}
