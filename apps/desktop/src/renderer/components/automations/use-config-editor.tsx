import { AUTOMATIONS_CONFIG_FILE } from '@velto/shared/automations/constants';
import { useState } from 'react';
import { useActiveWorkspace } from '../../context/AppShellContext.tsx';
import { MarkdownFileEditorDialog } from '../ui/editor/markdown-file-editor-dialog.tsx';
import { checkConfigText } from './model/check-config.ts';

/** The automations file as text. The caller draws `dialog`. */
export function useConfigEditor() {
  const rootPath = useActiveWorkspace()?.rootPath;
  const [isOpen, setOpen] = useState(false);
  const dialog = (
    <MarkdownFileEditorDialog
      open={isOpen}
      filePath={`${rootPath}/${AUTOMATIONS_CONFIG_FILE}`}
      title={AUTOMATIONS_CONFIG_FILE}
      findProblem={checkConfigText}
      onClose={() => setOpen(false)}
    />
  );
  return { open: rootPath ? () => setOpen(true) : undefined, dialog };
}
