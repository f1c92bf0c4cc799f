import type { FlowRunSnapshotDto, FlowSummaryDto } from '@velto/shared/protocol/flows';
import { atom, useAtomValue } from 'jotai';
import { desktopApi } from '../../lib/desktop-api.ts';
import { windowWorkspaceIdAtom } from '../sessions/sessions.ts';
import { entityListFamily } from './entity-list.ts';

export type FlowListItem = FlowSummaryDto;

/** In an editor's route. The server gives no flow this id. */
export const NEW_FLOW = 'new';

export const flowLists = entityListFamily({
  name: 'flows',
  load: (id) => desktopApi().listFlows(id),
  listen: (onChange) => desktopApi().onFlowsChanged((id) => onChange(id)),
});

export const flowsAtom = atom((get) => get(flowLists(get(windowWorkspaceIdAtom))).items);

/** The newest snapshot of every run that was pushed to this window, by run id. */
export const flowRunsAtom = atom<Readonly<Record<string, FlowRunSnapshotDto>>>({});

/** Runs that ended, or asked for a permission, since the flows were last looked at. */
export const unseenFlowRunsAtom = atom<Readonly<Record<string, Pick<FlowRunSnapshotDto, 'slug' | 'status'>>>>({});

/** Set to ask for a flow's parameters and then run it. */
export const flowRunRequestAtom = atom<FlowListItem | null>(null);

/** Set to make a flow run by itself. */
export const flowAutomationRequestAtom = atom<{ slug?: string } | null>(null);

/** Where a title has no Latin letters, its slug says nothing. A flow that is gone has only that. */
export const useFlowTitle = (slug: string): string =>
  useAtomValue(flowsAtom).find((flow) => flow.slug === slug)?.title ?? slug;
