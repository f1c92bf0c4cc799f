/*
 * Holds the open state of a text editor for the automations config file and hands back the dialog
 * together with a function that opens it. The dialog checks the text with checkConfigText and
 * closes through the same state.
 */
import { AUTOMATIONS_CONFIG_FILE } from '@velto/shared/automations/constants';
import { useState } from 'react';
import { useActiveWorkspace } from '../../context/AppShellContext.tsx';
import { placeInWorkspace } from '../../lib/place-in-workspace.ts';
import { MarkdownFileEditorDialog } from '../ui/editor/markdown-file-editor-dialog.tsx';
import { checkConfigText } from './model/check-config.ts';

/** The automations file as text. The caller draws `dialog`. */
export function useConfigEditor() {
  const workspace = useActiveWorkspace();
  const [isOpen, setOpen] = useState(false);
  const dialog = (
    <MarkdownFileEditorDialog
      open={isOpen}
      filePath={workspace ? placeInWorkspace(workspace, AUTOMATIONS_CONFIG_FILE) : ''}
      title={AUTOMATIONS_CONFIG_FILE}
      findProblem={checkConfigText}
      onClose={() => setOpen(false)}
    />
  );
  // Without an active workspace there is no path to edit, so open is undefined and the caller can
  // tell that editing is unavailable.
  return { open: workspace ? () => setOpen(true) : undefined, dialog };
}
