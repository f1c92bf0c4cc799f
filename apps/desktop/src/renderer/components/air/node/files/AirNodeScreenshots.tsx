/*
 * Shows a session's screenshots as a column of small pictures that grow under the pointer and open
 * in the node viewer. The hook joins two sources: a list fetched once per effect run, and
 * announcements of new shots that arrive meanwhile or later. Both go through one update step,
 * which shows nothing until the list is there.
 */
import type { SessionScreenshot } from '@velto/shared/protocol/sessions';
import { useSetAtom } from 'jotai';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { desktopApi } from '../../../../lib/desktop-api.ts';
import { nodeViewerAtom } from '../viewers/node-viewer.ts';
import { FilePicture } from './FilePicture.tsx';

/** Only the scale changes, so nothing moves away under the pointer. */
const MAGNIFIED = `h-20 w-[132px] origin-left shadow-xs transition-[scale] duration-260 ease-[cubic-bezier(0.22,1,0.36,1)]
  motion-reduce:transition-none hover:z-1 hover:scale-114 focus-visible:z-1 focus-visible:scale-114
  has-[+:hover]:scale-105 [:hover+&]:scale-105 has-[+:focus-visible]:scale-105 [:focus-visible+&]:scale-105`;

interface AirNodeScreenshotsProps {
  workspaceId: string;
  sessionId: string;
  /** The list is fetched again whenever it changes. */
  refreshKey: string;
}

function useShots({ workspaceId, sessionId, refreshKey }: AirNodeScreenshotsProps): SessionScreenshot[] {
  // Not emptied when the effect runs again: the old shots stay until the new list is in. A change
  // of session therefore relies on the component's key to start empty.
  const [shots, setShots] = useState<SessionScreenshot[]>([]);
  useEffect(() => {
    let isCurrent = true;
    // Undefined means still being fetched, which is different from an empty list.
    let listed: SessionScreenshot[] | undefined;
    const announced: SessionScreenshot[] = [];
    const update = () => {
      // One shot may be both listed and announced. The later entry wins but keeps the first one's
      // place: a, b listed and b, c announced give a, b, c, with b as announced.
      const byName = new Map([...(listed ?? []), ...announced].map((shot) => [shot.filename, shot]));
      if (isCurrent && listed) setShots([...byName.values()]);
    };
    // Listening starts before the fetch, or a shot taken while the list is on its way could be
    // missed.
    const stopListening = desktopApi().onSessionScreenshotTaken((workspace, session, shot) => {
      if (workspace !== workspaceId || session !== sessionId) return;
      announced.push(shot);
      update();
    });
    const list = async () => {
      // A failed fetch counts as an empty list, so that announced shots still appear.
      listed = await desktopApi()
        .getSessionScreenshots(workspaceId, sessionId)
        .catch(() => []);
      update();
    };
    void list();
    return () => {
      // A fetch cannot be called back, so its late answer is ignored instead of overwriting the
      // shots of a newer run.
      isCurrent = false;
      stopListening();
    };
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- the key is there to fetch again
  }, [workspaceId, sessionId, refreshKey]);
  return shots;
}

/** What the node's agent saw in its browser. Keyed by the session. */
export function AirNodeScreenshots(props: AirNodeScreenshotsProps) {
  const { t } = useTranslation();
  const show = useSetAtom(nodeViewerAtom);
  const shots = useShots(props);
  if (shots.length === 0) return null;
  const pictures = shots.map(({ path, takenAt }) => ({ source: path, takenAt }));
  return (
    <div className="nowheel pointer-events-auto flex min-h-0 w-fit flex-col gap-2 overflow-y-auto py-1.5 pr-5 pl-3 [scrollbar-width:none]">
      {shots.map(({ path, takenAt }, index) => (
        <FilePicture
          key={path}
          path={path}
          mtime={takenAt}
          label={t('air.screenshots.open')}
          className={MAGNIFIED}
          onOpen={() => show({ kind: 'pictures', pictures, index })}
        />
      ))}
    </div>
  );
}
