import { useEffect, useState } from 'react';
import { desktopApi } from '../../lib/desktop-api.ts';
import { DraftKeeper } from '../../lib/drafts/draft-keeper.ts';
import { showDraft } from '../../lib/drafts/show-draft.ts';
import { reportError } from '../../lib/error-reporter.ts';
import { beforeClose } from '../../lib/before-close.ts';

/**
 * The user may leave for another window, or close this one, before the pause after the last key is over. What a page
 * sends at its very end can be lost on a busy machine.
 */
const LEAVING = ['beforeunload', 'pagehide', 'blur'];

/** The window's drafts, in step with the stored ones and so with every other window. */
export function useDrafts(): DraftKeeper {
  const [drafts] = useState(() => new DraftKeeper(showDraft));
  useEffect(() => {
    const api = desktopApi();
    api.getAllDrafts({ contents: false }).then((stored) => drafts.load(stored), reportError);
    const stop = api.onDraftChanged((sessionId, text) => void drafts.refresh(sessionId, text).catch(reportError));
    // What was typed while the line was down is nowhere else.
    const stopRetrying = api.onReconnected(
      (isStale) => void (isStale ? drafts.reload() : drafts.saveAll()).catch(reportError),
    );
    for (const name of LEAVING) window.addEventListener(name, drafts.flush);
    const stopKeeping = beforeClose(drafts.saveAll);
    return () => {
      stopKeeping();
      stopRetrying();
      stop();
      for (const name of LEAVING) window.removeEventListener(name, drafts.flush);
      drafts.flush();
    };
  }, [drafts]);
  return drafts;
}
