/*
 * Draws a row of formatting buttons from tables of tools and applies them to the editor it is
 * given. A tool's command is a function over a chain, so the same function can be tried without
 * effect or run for real. Pressed and disabled states are read from the editor and not stored
 * here, so they follow edits and caret moves made elsewhere.
 */
import { Toolbar } from '@base-ui/react/toolbar';
import type { ChainedCommands, Editor } from '@tiptap/core';
import { useEditorState } from '@tiptap/react';
import { Bold, Code, Heading2, Italic, List, ListOrdered, Quote, Redo2, Undo2, type LucideIcon } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { IconButton } from '../widgets/IconButton.tsx';

interface Tool {
  labelKey: string;
  icon: LucideIcon;
  /**
   * Only adds to the chain and hands it back, since the caller decides whether it runs on a trial
   * chain or a real one.
   */
  run: (chain: ChainedCommands) => ChainedCommands;
  /** What the selection lies in while the button is pressed. */
  within?: [name: string, attributes?: object];
}

const MARKS: Tool[] = [
  { labelKey: 'editor.bold', icon: Bold, run: (chain) => chain.toggleBold(), within: ['bold'] },
  { labelKey: 'editor.italic', icon: Italic, run: (chain) => chain.toggleItalic(), within: ['italic'] },
];
const BLOCKS: Tool[] = [
  {
    labelKey: 'editor.heading',
    icon: Heading2,
    run: (chain) => chain.toggleHeading({ level: 2 }),
    within: ['heading', { level: 2 }],
  },
  { labelKey: 'editor.bulletList', icon: List, run: (chain) => chain.toggleBulletList(), within: ['bulletList'] },
  {
    labelKey: 'editor.numberedList',
    icon: ListOrdered,
    run: (chain) => chain.toggleOrderedList(),
    within: ['orderedList'],
  },
  { labelKey: 'editor.quote', icon: Quote, run: (chain) => chain.toggleBlockquote(), within: ['blockquote'] },
  { labelKey: 'editor.code', icon: Code, run: (chain) => chain.toggleCode(), within: ['code'] },
];
/**
 * With no `within`, these never show as pressed; they are disabled instead while their command
 * can't run.
 */
const HISTORY: Tool[] = [
  { labelKey: 'editor.undo', icon: Undo2, run: (chain) => chain.undo() },
  { labelKey: 'editor.redo', icon: Redo2, run: (chain) => chain.redo() },
];

function ToolButton({ editor, tool }: { editor: Editor; tool: Tool }) {
  const { t } = useTranslation();
  const { labelKey, icon: Icon, run, within } = tool;
  const { isPressed, isDisabled } = useEditorState({
    editor,
    // With nothing to undo, the trial run returns false and `isDisabled` becomes true. `can()`
    // dispatches nothing, so asking doesn't change the document.
    selector: () => ({
      isPressed: within && editor.isActive(...within),
      isDisabled: !within && !run(editor.can().chain()).run(),
    }),
  });
  // Preventing the default of the mouse press keeps focus and selection in the text. The click
  // still calls `focus()`, because a button reached by keyboard has taken the focus.
  return (
    <Toolbar.Button
      render={<IconButton icon={<Icon />} label={t(labelKey)} />}
      className="aria-pressed:bg-fill-3 aria-pressed:text-foreground data-disabled:pointer-events-none data-disabled:opacity-35"
      aria-pressed={isPressed}
      disabled={isDisabled}
      onMouseDown={(event) => event.preventDefault()}
      onClick={() => run(editor.chain().focus()).run()}
    />
  );
}

export function RichToolbar({ editor }: { editor: Editor }) {
  const buttons = (tools: Tool[]) =>
    tools.map((tool) => <ToolButton key={tool.labelKey} editor={editor} tool={tool} />);
  return (
    <Toolbar.Root className="border-line flex shrink-0 items-center gap-0.5 border-b px-3 py-1.5">
      {buttons(MARKS)}
      <Toolbar.Separator className="bg-line-strong mx-1.5 h-4 w-px" />
      {buttons(BLOCKS)}
      <span className="flex-1" />
      {buttons(HISTORY)}
    </Toolbar.Root>
  );
}
