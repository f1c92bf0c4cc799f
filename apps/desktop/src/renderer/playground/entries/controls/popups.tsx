/*
 * Shows menus, questions, popovers, drawers and two dialogs with made-up contents. One menu body
 * is written once and placed in a context menu, a header menu and a dropdown, so its items look
 * alike in all three. Questions are opened by calling a function from a click, while the rename
 * and editor dialogs are opened by a prop that their handlers change. The file editor reads from a
 * small table in memory, through answers that are set up for its entry.
 */
import {
  Drawer,
  DrawerClose,
  DrawerContent,
  DrawerDescription,
  DrawerFooter,
  DrawerHeader,
  DrawerTitle,
  DrawerTrigger,
  DropdownMenu,
  DropdownMenuLabel,
  DropdownMenuRadioGroup,
  DropdownMenuSub,
  DropdownMenuTrigger,
  StyledDropdownMenuCheckboxItem,
  StyledDropdownMenuContent,
  StyledDropdownMenuRadioItem,
  StyledDropdownMenuItem,
  StyledDropdownMenuSeparator,
  StyledDropdownMenuSubContent,
  StyledDropdownMenuSubTrigger,
} from '@velto/ui';
import { Pencil, Share, Tag, Trash2 } from 'lucide-react';
import { Button } from '../../../components/ui/button.tsx';
import { confirm } from '../../../components/ui/confirm.ts';
import { ContextMenu } from '../../../components/ui/context-menu.tsx';
import { MarkdownFileEditorDialog } from '../../../components/ui/editor/markdown-file-editor-dialog.tsx';
import { ActionMenuItem } from '../../../components/ui/header/action-controls.tsx';
import { HeaderMenu } from '../../../components/ui/header/header-menu.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '../../../components/ui/popover.tsx';
import { RenameDialog } from '../../../components/ui/rename-dialog.tsx';
import { promptShare } from '../../../components/ui/share-dialog.tsx';
import { entry } from '../../registry/entry.ts';
import { Row } from '../frames.tsx';

const category = 'Dialogs and Menus';
/**
 * Keyed by the full path that the entries pass as filePath, so both must change together. The
 * Markdown text holds front matter, a heading, bold text, code, a list and a table, to give the
 * editor one of each.
 */
const FILES: Record<string, string> = {
  '/mock/SKILL.md':
    '---\nname: review\n---\n\n## Review a change\n\nRead the **whole** diff, then run `npm test`.\n\n- Say what is wrong\n- Say why\n\n| Level | Meaning |\n|---|---|\n| high | must be mended |\n',
  '/mock/automations.json': '{\n  "automations": {}\n}\n',
};

/**
 * Only asks: the answer is dropped by each caller, so confirming deletes nothing. It is a function
 * so that the question opens on a click and not when the module loads.
 */
const askToDelete = () =>
  confirm({
    title: 'Delete “Weekly report”?',
    description: 'This can’t be undone.',
    confirmLabel: 'Delete',
    destructive: true,
  });

/**
 * Holds the items alone, without a surrounding menu, because each place that uses it brings its
 * own. For that reason it can't be drawn outside a menu. The void before each call states that the
 * returned promise is left alone on purpose.
 */
const MENU = (
  <>
    <StyledDropdownMenuItem disabled>
      <Pencil />
      Rename
    </StyledDropdownMenuItem>
    <StyledDropdownMenuItem shortcut="S" onClick={() => void promptShare({ count: 3 })}>
      <Share />
      Share
    </StyledDropdownMenuItem>
    <DropdownMenuSub>
      <StyledDropdownMenuSubTrigger>
        <Tag />
        More
      </StyledDropdownMenuSubTrigger>
      <StyledDropdownMenuSubContent>
        <ActionMenuItem action="app.newChat" />
      </StyledDropdownMenuSubContent>
    </DropdownMenuSub>
    <StyledDropdownMenuSeparator />
    <StyledDropdownMenuItem variant="destructive" shortcut="D" onClick={() => void askToDelete()}>
      <Trash2 />
      Delete
    </StyledDropdownMenuItem>
  </>
);

/**
 * The same element is given to both, once as a prop and once as children; React allows this, as
 * each place gets its own instance with its own state.
 */
const Menus = () => (
  <Row>
    <ContextMenu menu={MENU}>
      <button className="border-line-focus text-muted rounded-lg border border-dashed px-10 py-8">
        Right-click here
      </button>
    </ContextMenu>
    <HeaderMenu route="settings/shortcuts">{MENU}</HeaderMenu>
  </Row>
);

/**
 * Opens at once, so the items can be seen without a click. The radio group and the checkbox start
 * from default values and keep their own state, which is why no handlers are needed. The shared
 * body follows at the end, after the kinds of item that it lacks.
 */
const MenuItems = () => (
  <div className="self-start">
    <DropdownMenu defaultOpen>
      <DropdownMenuTrigger>
        <Button variant="outline">View</Button>
      </DropdownMenuTrigger>
      <StyledDropdownMenuContent align="center">
        <DropdownMenuLabel>Group by</DropdownMenuLabel>
        <DropdownMenuRadioGroup defaultValue="date">
          <StyledDropdownMenuRadioItem value="date" description="The newest first">
            Date
          </StyledDropdownMenuRadioItem>
          <StyledDropdownMenuRadioItem value="status">Status</StyledDropdownMenuRadioItem>
        </DropdownMenuRadioGroup>
        <StyledDropdownMenuCheckboxItem defaultChecked>Show archived</StyledDropdownMenuCheckboxItem>
        <StyledDropdownMenuSeparator />
        <StyledDropdownMenuItem inset>Without an icon</StyledDropdownMenuItem>
        {MENU}
      </StyledDropdownMenuContent>
    </DropdownMenu>
  </div>
);

/**
 * The direction reaches only the drawer; the other popups ignore it. Delete inside the drawer asks
 * its question while the drawer is still open, which lets one see how a dialog lies over it.
 * Sharing is called without a count here, and with a count of 3 from the menu, so both forms of
 * the call can be tried.
 */
const Popups = ({ direction }: { direction: 'bottom' | 'top' | 'left' | 'right' }) => (
  <Row>
    <Button variant="outline" onClick={() => void askToDelete()}>
      Confirm
    </Button>
    <Button variant="outline" onClick={() => void promptShare()}>
      Share
    </Button>
    <Popover>
      <PopoverTrigger>
        <Button variant="outline">Popover</Button>
      </PopoverTrigger>
      <PopoverContent aria-label="Popover">It stays inside the window, and closes on Escape.</PopoverContent>
    </Popover>
    <Drawer direction={direction}>
      <DrawerTrigger>
        <Button variant="outline">Drawer</Button>
      </DrawerTrigger>
      <DrawerContent>
        <DrawerHeader>
          <DrawerTitle>Details</DrawerTitle>
          <DrawerDescription>What opens last lies on top.</DrawerDescription>
        </DrawerHeader>
        <DrawerFooter>
          <Button variant="destructive" onClick={() => void askToDelete()}>
            Delete
          </Button>
          <DrawerClose>
            <Button variant="outline">Close</Button>
          </DrawerClose>
        </DrawerFooter>
      </DrawerContent>
    </Drawer>
  </Row>
);

/**
 * Both dialogs start open, and their handlers return open as a prop to change, so closing them
 * takes effect. The Unreadable variant names a path that is deliberately absent from the table of
 * files.
 */
export const entries = [
  entry(Menus, { id: 'menus', name: 'Menus', category, description: 'One body, as a context menu and in a header.' }),
  entry(MenuItems, { id: 'menu-items', name: 'Menu items', category, description: 'Every kind of item.' }),
  entry(Popups, {
    id: 'popups',
    name: 'Questions and popups',
    category,
    description: 'confirm, promptShare, Popover and Drawer.',
    controls: { direction: { options: ['bottom', 'top', 'left', 'right'] } },
    variants: {
      'Drawer from the top': { direction: 'top' },
      'Drawer from the left': { direction: 'left' },
      'Drawer from the right': { direction: 'right' },
    },
  }),
  entry(RenameDialog, {
    id: 'rename-dialog',
    name: 'Rename dialog',
    category,
    description: 'Asks for one name.',
    controls: { open: true, value: 'Weekly report', busy: false },
    sample: { title: 'Rename chat' },
    events: { onOpenChange: (_, open) => ({ open }), onValueChange: (_, value) => ({ value }), onSubmit: 'log' },
    variants: { Empty: { value: '' }, Busy: { busy: true, confirmLabel: 'Create' } },
  }),
  entry(MarkdownFileEditorDialog, {
    id: 'file-editor',
    name: 'File editor',
    category,
    description: 'Edits a file, and writes back untouched what was not edited.',
    controls: { open: true },
    sample: { title: 'Instructions', filePath: '/mock/SKILL.md' },
    events: { onClose: () => ({ open: false }), onSaved: 'log' },
    variants: { 'Plain text': { filePath: '/mock/automations.json' }, Unreadable: { filePath: '/mock/locked.md' } },
    // Supplies the file calls that the editor makes, so the entry needs no real files on disk.
    seed: (_, { mock }) =>
      mock.answer({
        // A path that is not in the table rejects like a file without read permission, which
        // brings up the editor's failure state. The fallback applies to a missing entry only: a
        // file with empty text would still be read as empty.
        readFile: async (path) => FILES[path] ?? Promise.reject(new Error('EACCES: permission denied')),
        // Reports success and stores nothing, so a later read gives the first text again.
        writeFile: async () => undefined,
      }),
  }),
];
