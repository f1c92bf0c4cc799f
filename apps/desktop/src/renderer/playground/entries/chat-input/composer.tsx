/*
 * Registers the composer, its smaller parts and the edit popover with the playground. Adjustable
 * props come from `controls` and fixed ones from `sample`, while a variant names the props that it
 * changes. An event is either logged or handled by a function that gets the current props and the
 * event's arguments and returns the props to update. Through that return value, components that
 * keep no state of their own respond to clicks.
 */
import type { FileAttachment } from '@velto/shared/config/types';
import type { ReactNode } from 'react';
import { AttachmentPreview } from '../../../components/chat-input/attachments/AttachmentPreview.tsx';
import { FreeFormInput } from '../../../components/chat-input/composer/FreeFormInput.tsx';
import { InputContainer } from '../../../components/chat-input/InputContainer.tsx';
import { ImageSupportWarningBanner } from '../../../components/chat-input/models/ImageSupportWarningBanner.tsx';
import { ModelRows } from '../../../components/chat-input/models/CompactModelSelector.tsx';
import { EditButton, EditPopover } from '../../../components/edit-popover/EditPopover.tsx';
import { entry } from '../../registry/entry.ts';
import { Drawer } from '@velto/ui';

/**
 * Pushes its content down by 18rem, which leaves room inside the preview for menus that open
 * upward.
 */
const AtTheFoot = ({ children }: { children: ReactNode }) => <div className="w-160 max-w-full pt-72">{children}</div>;

/**
 * One image and one document with a long name, described by metadata alone. Two entries share this
 * array, so handlers must copy it and not change it in place.
 */
const FILES: FileAttachment[] = [
  { type: 'image', path: 'shot.png', name: 'shot.png', mimeType: 'image/png', size: 1 },
  {
    type: 'pdf',
    path: 'terms.pdf',
    name: 'Terms of the framework agreement.pdf',
    mimeType: 'application/pdf',
    size: 1,
  },
];

/**
 * Points at a message and an annotation by id, next to the note and the passage it refers to; the
 * 'Follow-ups' variant passes it as a list of one.
 */
const FOLLOW_UP = {
  id: 'fu-a',
  messageId: 'assistant-msg-1',
  annotationId: 'annotation-1',
  noteLabel: 'Prevent stale token from discarding draft input.',
  selectedText: 'Include OAuth refresh edge cases',
};

/**
 * One label has a child and the other has none, so both the nested and the flat case turn up in
 * the composer.
 */
const LABELS = [
  { id: 'area', name: 'Area', children: [{ id: 'web', name: 'Web' }] },
  { id: 'docs', name: 'Docs' },
];

interface PickerRowProps {
  modelName: string;
  isSelected: boolean;
  showVisionToggle: boolean;
  visionOn: boolean;
  onToggle: () => void;
}

/**
 * Gathers flat props, which the controls can edit one by one, into the nested row object that
 * `ModelRows` takes.
 */
function PickerRow({ modelName, isSelected, showVisionToggle, visionOn, onToggle }: PickerRowProps) {
  // With `showVisionToggle` off the whole object is left out, so `visionOn` has no effect in the
  // 'Built-in provider' variant.
  const vision = showVisionToggle ? { isOn: visionOn, toggle: onToggle } : undefined;
  // The model name serves as both id and label. `pick` does nothing, so the selection follows the
  // `isSelected` control alone.
  return (
    <Drawer>
      <div className="w-72">
        <ModelRows rows={[{ id: modelName, label: modelName, isCurrent: isSelected, vision, pick: () => undefined }]} />
      </div>
    </Drawer>
  );
}

/**
 * Some entries carry numbers or copies worth knowing. 'Context nearly full' stands at 140,000 of
 * 200,000 tokens, which is 70 percent. Removing an attachment goes through `toSpliced`, which
 * returns a new array and leaves `FILES` whole for the other entry: index 0 takes out the image
 * and keeps the document. The picker row's toggle returns the opposite of the current `visionOn`,
 * so a second click restores the first state.
 */
export const entries = [
  entry(InputContainer, {
    id: 'input-container',
    name: 'Input Container',
    category: 'Chat Inputs',
    description: 'The composer with its toolbar, or the request that takes its place',
    wrapper: AtTheFoot,
    controls: { disabled: false, isProcessing: false, isEscapeArmed: false, compactMode: false, isEmptySession: false },
    sample: { labels: LABELS, enableCompactModelPicker: true, workingDirectory: '/mock/project' },
    events: {
      onSubmit: 'log',
      onStop: 'log',
      onLabelAdd: 'log',
      onStructuredResponse: 'log',
      // The current props come first and are not needed here. The returned object makes the chosen
      // model the composer's next `currentModel`; with 'log' in its place, the composer would keep
      // the model it was given.
      onModelChange: (_, currentModel) => ({ currentModel }),
      onThinkingLevelChange: (_, thinkingLevel) => ({ thinkingLevel }),
      // The returned key has to be the name of the prop that the composer reads, not that of the
      // event.
      onPermissionModeChange: (_, permissionMode) => ({ permissionMode }),
      // The sample's `/mock/project` is the starting folder, and a chosen one takes its place.
      onWorkingDirectoryChange: (_, workingDirectory) => ({ workingDirectory }),
    },
    variants: {
      Mentions: { inputValue: 'Compare [file:src/app.ts] with [folder:docs] ' },
      Attachments: { attachmentsValue: FILES },
      'Follow-ups': { followUpItems: [FOLLOW_UP] },
      Processing: { isProcessing: true },
      'Context nearly full': { contextStatus: { inputTokens: 140_000, contextWindow: 200_000 } },
      'Connection removed': { connectionUnavailable: true },
      Compact: { compactMode: true },
      'Admin approval': {
        structuredInput: { type: 'admin_approval', data: { appName: 'Docker', command: 'brew install --cask docker' } },
      },
    },
  }),
  entry(AttachmentPreview, {
    id: 'attachment-preview',
    name: 'Attachment Preview',
    category: 'Chat Inputs',
    description: 'Files that wait for the next message',
    controls: { disabled: false, loadingCount: 1 },
    sample: { attachments: FILES },
    events: { onRemove: ({ attachments }, index) => ({ attachments: attachments.toSpliced(index, 1) }) },
  }),
  entry(FreeFormInput, {
    id: 'slash-command-demo',
    name: 'Slash Command Demo',
    category: 'Chat Inputs',
    description: 'Type "/" to open the menu of modes and commands',
    wrapper: AtTheFoot,
    sample: { permissionMode: 'ask', placeholder: 'Type / for commands' },
    events: { onSubmit: 'log', onPermissionModeChange: (_, permissionMode) => ({ permissionMode }) },
  }),
  entry(ImageSupportWarningBanner, {
    id: 'image-support-banner',
    name: 'Image Support — Pre-flight Banner',
    category: 'Chat Inputs',
    description: 'Shown when images are staged for a model of a custom endpoint that is set to text only',
    controls: { modelName: 'qwen3-coder' },
    events: { onEnable: 'log' },
    variants: { 'Long model name': { modelName: 'minimax-text-01-very-long-id-no-images-here' } },
  }),
  entry(PickerRow, {
    id: 'image-support-picker-row',
    name: 'Image Support — Picker Row',
    category: 'Chat Inputs',
    description: 'A row of the model picker; only custom endpoints have the image toggle',
    controls: { modelName: 'qwen3-coder', isSelected: false, showVisionToggle: true, visionOn: false },
    events: { onToggle: ({ visionOn }) => ({ visionOn: !visionOn }) },
    variants: {
      'Takes images': { visionOn: true, isSelected: true },
      'Built-in provider': { showVisionToggle: false },
    },
  }),
  entry(EditPopover, {
    id: 'edit-popover',
    name: 'Edit Popover',
    category: 'Edit Popover',
    description: 'Changes a configuration by describing the change to an agent',
    controls: { example: 'Add a "Bug" label in red', inlineExecution: true },
    sample: {
      trigger: <EditButton />,
      context: { label: 'Label Configuration', filePath: '/mock/labels/config.json' },
      secondaryAction: { label: 'Edit file', filePath: '/mock/labels/config.json' },
    },
    events: { onManualEdit: 'log', onSelectFromCatalog: 'log' },
  }),
];
