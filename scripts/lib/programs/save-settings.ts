// Saves every kind of configuration file over and over, until it is killed.
import { setSessionDraft } from '@velto/shared/config/drafts';
import { ensureFirstWorkspace } from '@velto/shared/config/first-run';
import { updatePreferences } from '@velto/shared/config/preferences/preferences';
import { setColorTheme, setSpellCheck } from '@velto/shared/config/settings';
import { getActiveWorkspace } from '@velto/shared/config/workspaces';
import { loadLabelConfig, saveLabelConfig } from '@velto/shared/labels/config';
import { loadStatusConfig, saveStatusConfig } from '@velto/shared/statuses/store';
import { loadWorkspaceConfig, saveWorkspaceConfig } from '@velto/shared/workspaces/config';

ensureFirstWorkspace();
const { rootPath } = getActiveWorkspace()!;
console.log('saving');

for (let round = 0; ; round++) {
  setColorTheme(`theme-${round}`);
  setSpellCheck(round % 2 === 0);
  updatePreferences({ notes: 'Notes of changing length. '.repeat(round % 500) });
  // Large enough that a write in place would often be cut off in the middle.
  await setSessionDraft(`session-${round % 5}`, { text: 'x'.repeat(50_000 + round) });
  saveStatusConfig(rootPath, loadStatusConfig(rootPath));
  saveLabelConfig(rootPath, loadLabelConfig(rootPath));
  saveWorkspaceConfig(rootPath, loadWorkspaceConfig(rootPath)!);
}
