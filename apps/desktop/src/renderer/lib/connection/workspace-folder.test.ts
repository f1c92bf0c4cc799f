/*
 * The follower first takes the folder as present, so `true` is heard first. The announcement must
 * bring `false` within waitFor's default second, sooner than the next look, due after five, could.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { followWorkspaceFolder } from './workspace-folder.ts';

it('a folder that is opened at its new place is back at once', async () => {
  let isAway = true;
  let announce = () => {};
  vi.stubGlobal('desktopAPI', {
    isChannelAvailable: () => true,
    isWorkspaceAway: async () => isAway,
    onWorkspacesChanged: (listener: () => void) => {
      announce = listener;
      return () => undefined;
    },
  });
  const heard: boolean[] = [];
  onTestFinished(followWorkspaceFolder('w', (away) => heard.push(away)));
  await vi.waitFor(() => expect(heard).toEqual([true]));
  isAway = false;
  announce();
  await vi.waitFor(() => expect(heard).toEqual([true, false]));
});
