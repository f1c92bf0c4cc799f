/*
 * Renders markdown text in a titled section and offers two ways to change the file behind it: a
 * popover, and an editor dialog that the popover's manual choice opens. Both take their file path
 * from the same edit config.
 */
import { useState } from 'react';
import { EditButton, EditPopover, getEditConfig, type EditKind } from '../components/edit-popover/EditPopover.tsx';
import { Info_Markdown, Info_Section } from '../components/info/index.ts';
import { MarkdownFileEditorDialog } from '../components/ui/editor/markdown-file-editor-dialog.tsx';
import { hasUnsavedText } from '../components/ui/editor/use-edited-file.ts';

interface MarkdownSectionProps {
  title: string;
  kind: EditKind;
  /** Without one there is no file to edit. */
  folderPath: string;
  children: string;
}

/** The text of a file, which is changed by an agent or by hand. */
export function MarkdownSection({ title, kind, folderPath, children }: MarkdownSectionProps) {
  const config = getEditConfig(kind, folderPath);
  // Opens the dialog at once if unsaved text is held for this file. The initialiser runs on the
  // first render only, so a later change of path does not open it.
  const [isEditing, setEditing] = useState(() => hasUnsavedText(config.context.filePath));
  // An empty folderPath is falsy and takes the place of the popover, so the section then shows no
  // edit button.
  const edit = folderPath && <EditPopover trigger={<EditButton />} {...config} onManualEdit={() => setEditing(true)} />;
  return (
    <Info_Section title={title} actions={edit}>
      <Info_Markdown maxHeight={540} fullscreen fullscreenTitle={title} folderPath={folderPath}>
        {children}
      </Info_Markdown>
      <MarkdownFileEditorDialog
        open={isEditing}
        filePath={config.context.filePath}
        title={title}
        onClose={() => setEditing(false)}
      />
    </Info_Section>
  );
}
