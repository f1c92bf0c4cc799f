import { atom, useStore } from 'jotai';
import { useEffect } from 'react';
import { activeAirNodesAtom } from '../../atoms/air-activity.ts';
import { flowRunsAtom } from '../../atoms/entities/flows.ts';
import { sessionMetaMapAtom } from '../../atoms/sessions/sessions.ts';

/** Changes with every run that begins, waits or ends. */
const signsAtom = atom((get) => {
  const flows = Object.values(get(flowRunsAtom)).map(({ runId, status }) => `${runId} ${status}`);
  const chats = [...get(sessionMetaMapAtom).values()].flatMap(({ id, isProcessing, awaitsUser }) =>
    isProcessing || awaitsUser ? `${id} ${isProcessing}` : [],
  );
  const blocks = get(activeAirNodesAtom).map(({ blockId, status }) => `${blockId} ${status}`);
  return [...flows, ...chats, ...blocks].join();
});

/** Tells when a run that was started by an automation may stand otherwise. How it does, only the server knows. */
export function useRunChanges(onChange: () => void): void {
  const store = useStore();
  useEffect(() => store.sub(signsAtom, onChange), [store, onChange]);
}
