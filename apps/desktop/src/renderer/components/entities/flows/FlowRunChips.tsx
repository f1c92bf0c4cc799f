import { useAtomValue } from 'jotai';
import { Suspense, useState } from 'react';
import { flowRunsAtom } from '../../../atoms/entities/flows.ts';
import { lazyExport } from '../../../lib/loaded-later.ts';
import { useInterval } from '../../../lib/use-interval.ts';
import { runsWithPills } from './run-figures.ts';

// Most chats start no flow, and need not load the library of springs.
const RunPills = lazyExport(() => import('./RunPills.tsx'), 'RunPills');

const TICK_MS = 10_000;

/** The runs that a chat started, above its input. */
export function FlowRunChips({ sessionId }: { sessionId: string }) {
  const [now, setNow] = useState(Date.now);
  const runs = runsWithPills(Object.values(useAtomValue(flowRunsAtom)), sessionId, now);
  const isShown = runs.length > 0;
  const [beganEmpty] = useState(!isShown);
  // The row stays for its last pill's way out.
  const [wasShown, setWasShown] = useState(isShown);
  if (isShown && !wasShown) setWasShown(true);
  useInterval(() => setNow(Date.now()), isShown ? TICK_MS : undefined);
  return <Suspense>{wasShown && <RunPills runs={runs} animatesFirst={beganEmpty} />}</Suspense>;
}
