import type { CreateSessionOptions } from '@velto/shared/protocol/sessions';
import { atom, useAtom, useAtomValue, useStore } from 'jotai';
import { atomFamily } from 'jotai-family';
import { atomWithStorage, createJSONStorage, RESET } from 'jotai/utils';
import { useEffect } from 'react';
import { projectsAtom } from '../atoms/entities/workspace-entities.ts';
import { scopedProjectIdAtom } from '../atoms/shell.ts';
import { desktopApi } from '../lib/desktop-api.ts';
import { onSettingsChange } from '../lib/settings-changes.ts';
import { reportError } from '../lib/error-reporter.ts';

// Both sets of options outlive the start page, as its text does.
const defaultsAtom = atom<CreateSessionOptions>({});
const ofWindow = createJSONStorage<CreateSessionOptions>(() => sessionStorage);
/** By workspace. It also outlives the reload that a switch of workspace is. */
const chosenAtomFamily = atomFamily((workspaceId: string) =>
  atomWithStorage<CreateSessionOptions>(`velto-new-chat:${workspaceId}`, {}, ofWindow, { getOnInit: true }),
);

async function loadDefaults(workspaceId: string): Promise<CreateSessionOptions> {
  const api = desktopApi();
  const [settings, thinkingLevel] = await Promise.all([
    api.getWorkspaceSettings(workspaceId),
    api.getDefaultThinkingLevel(),
  ]);
  return {
    permissionMode: settings?.permissionMode ?? undefined,
    thinkingLevel: settings?.thinkingLevel ?? thinkingLevel,
    workingDirectory: settings?.workingDirectory ?? undefined,
    llmConnection: settings?.defaultLlmConnection ?? undefined,
    enabledSourceSlugs: settings?.enabledSourceSlugs ?? undefined,
    model: settings?.model ?? undefined,
  };
}

/**
 * What a chat that is not there yet will begin with: the workspace's defaults, and the user's choices over them. While
 * the list shows one project, the chat belongs to it and works in its folder.
 */
export function useNewChatOptions(workspaceId: string) {
  const store = useStore();
  const [defaults, setDefaults] = useAtom(defaultsAtom);
  const chosenAtom = chosenAtomFamily(workspaceId);
  const [chosen, setChosen] = useAtom(chosenAtom);
  const projectId = useAtomValue(scopedProjectIdAtom) ?? undefined;
  const project = useAtomValue(projectsAtom).find(({ config }) => config.id === projectId)?.config;
  const workingDirectory = project?.workingDirectory ?? defaults.workingDirectory;
  useEffect(() => {
    const load = () => void loadDefaults(workspaceId).then(setDefaults, reportError);
    load();
    return onSettingsChange(load);
  }, [workspaceId, setDefaults]);
  return {
    shown: { ...defaults, workingDirectory, ...chosen },
    usualFolder: workingDirectory,
    /** The server fills in the other defaults; the mode is the one that the user saw. */
    // Read when asked: a source that the message mentions is chosen only as it is sent.
    requested: () => ({ permissionMode: defaults.permissionMode, projectId, ...store.get(chosenAtom) }),
    choose: (choice: CreateSessionOptions) => setChosen((known) => ({ ...known, ...choice })),
    reset: () => setChosen(RESET),
  };
}
