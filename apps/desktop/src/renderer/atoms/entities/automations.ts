/*
 * Loads the automations of a workspace and keeps them current through `entityListFamily`, which
 * gets a way to load and a way to listen. `automationsAtom` then gives the items for whichever
 * workspace the window shows.
 */
import { atom } from 'jotai';
import type { AutomationListItem, TestResult } from '../../lib/automations/types.ts';
import { desktopApi } from '../../lib/desktop-api.ts';
import { entityListFamily } from './entity-list.ts';
import { windowWorkspaceIdAtom } from '../sessions/sessions.ts';

async function loadAutomations(workspaceId: string): Promise<AutomationListItem[]> {
  const api = desktopApi();
  // The times of the last runs are an extra: if they fail, the automations come without them. A
  // failure of the other two rejects the whole load.
  const [{ parseAutomationsConfig }, config, lastRuns] = await Promise.all([
    import('../../lib/automations/parse-config.ts'),
    api.getAutomations(workspaceId),
    api.getAutomationLastExecuted(workspaceId).catch(() => undefined),
  ]);
  return parseAutomationsConfig(config).map((item) => ({ ...item, lastExecutedAt: lastRuns?.[item.id] }));
}

export const automationLists = entityListFamily({
  name: 'automations',
  load: loadAutomations,
  // The push names no workspace: it only comes for this window's.
  listen: (onChange, id) => desktopApi().onAutomationsChanged(() => onChange(id)),
});

export const automationsAtom = atom((get) => get(automationLists(get(windowWorkspaceIdAtom))).items);

/** The latest test of each automation, by its id. */
export const automationTestResultsAtom = atom<Readonly<Record<string, TestResult>>>({});
