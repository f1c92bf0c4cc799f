import {
  deleteSessionDraft,
  fillSessionDraft,
  getAllSessionDrafts,
  getDraftsWithoutContents,
  getNamedDraft,
  getSessionDraft,
  haveSameAttachments,
  isAwaited,
  isSessionDraftClosed,
  mergeAttachments,
  pathsOf,
  setSessionDraft,
} from '@velto/shared/config/drafts';
import type { DraftOrigin } from '@velto/shared/config/types';
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import { mergeTexts } from '@velto/shared/utils/merge-texts';
import { isSameList } from '@velto/shared/utils/same';
import type { RpcServer } from '../../transport/types.ts';
import type { HandlerDeps } from '../deps.ts';

/** What a window changed, where its last write isn't known. After a broken line it names all that may be stored. */
const findBase = (texts: readonly string[], current: string): string =>
  texts.includes(current) ? current : (texts.findLast((text) => current.startsWith(text)) ?? texts[0] ?? current);

/** Each load of a page counts as another window, and a text can be long. */
const MOST_WRITERS = 100;

export function registerDraftHandlers(server: RpcServer, sessionManager: HandlerDeps['sessionManager']): void {
  /** By window and draft. A window whose answer was lost goes on from here, and its words must not come twice. */
  const lastWrites = new Map<string, { text: string } & DraftOrigin>();
  server.handle(C.drafts.GET, (_context, sessionId) => getSessionDraft(sessionId));
  server.handle(C.drafts.GET_ALL, (_context, options) =>
    options?.contents === false ? getDraftsWithoutContents() : getAllSessionDrafts(),
  );
  server.handle(C.drafts.DELETE, (_context, sessionId) => deleteSessionDraft(sessionId));
  server.handle(C.drafts.SET, async ({ clientId }, sessionId, draft, changedTexts, origin) => {
    if (isSessionDraftClosed(sessionId)) return null;
    const before = getSessionDraft(sessionId);
    const { text: current, attachments: stored = [] } = getNamedDraft(sessionId) ?? { text: '' };
    const files = pathsOf(draft.attachments);
    const writer = `${origin?.window} ${sessionId}`;
    const last = lastWrites.get(writer);
    const isKnown = last && last.step === origin?.step;
    const base = isKnown
      ? last
      : { text: findBase(changedTexts ?? [], current), files: origin?.files ?? pathsOf(stored) };
    lastWrites.delete(writer);
    if (origin) lastWrites.set(writer, { ...origin, text: draft.text, files });
    if (lastWrites.size > MOST_WRITERS) lastWrites.delete(lastWrites.keys().next().value!);
    // Another window may have written since this one last heard of the draft.
    const text = mergeTexts(base.text, current, draft.text);
    const attachments = [...mergeAttachments(base.files, stored, draft.attachments ?? [])];
    const written = setSessionDraft(sessionId, { text, attachments });
    const told = haveSameAttachments(before, getSessionDraft(sessionId)) ? [text] : [];
    server.push(C.drafts.CHANGED, { to: 'all', exclude: clientId }, sessionId, ...told);
    const awaited = pathsOf(getNamedDraft(sessionId)?.attachments?.filter(isAwaited));
    const withoutAwaited = (paths: string[]) => paths.filter((path) => !awaited.includes(path));
    const isMissed = !isSameList(withoutAwaited(pathsOf(attachments)), withoutAwaited(files));
    if (isMissed) server.push(C.drafts.CHANGED, { to: 'client', clientId }, sessionId);
    if (text) void sessionManager.engine.agents.expectMessage(sessionId);
    await written;
    // With what came during the write, of which the window takes no notice while it waits.
    const now = getSessionDraft(sessionId)?.text ?? '';
    return now === draft.text ? null : now;
  });
  server.handle(C.drafts.SET_FILES, async ({ clientId }, sessionId, files) => {
    const before = getSessionDraft(sessionId);
    await fillSessionDraft(sessionId, files);
    const isChanged = !haveSameAttachments(before, getSessionDraft(sessionId));
    if (isChanged) server.push(C.drafts.CHANGED, { to: 'all', exclude: clientId }, sessionId);
  });
}
