/*
 * Shows one small set of tools as a plain table and as a sortable tree, and adds a long virtual
 * list and a command list with its dialog. The column definitions tell the data table how to read
 * and draw a tool, while the plain table maps over the same rows itself. The command list and its
 * dialog share one set of groups, so a change there shows in both.
 */
import { ChevronRight, Plus, Settings } from 'lucide-react';
import { Command, CommandDialog } from '../../../components/ui/lists/command.tsx';
import { DataTable, SortableHeader, type ColumnDef, type Row } from '../../../components/ui/lists/data-table.tsx';
import {
  Table,
  TableBody,
  TableCaption,
  TableCell,
  TableFooter,
  TableHead,
  TableHeader,
  TableRow,
} from '../../../components/ui/lists/table.tsx';
import { VirtualList } from '../../../components/ui/lists/virtual-list.tsx';
import { entry } from '../../registry/entry.ts';
import { Box, Column } from '../frames.tsx';

interface Tool {
  name: string;
  calls: number;
  note?: string;
  children?: Tool[];
}

const category = 'Tables and Lists';
/**
 * The 120 calls of the first row are the 20 and 100 of its children, but written by hand, so keep
 * them in step. The search variant looks for “opens”, which occurs only in the note of
 * create_issue; rewording that note leaves the variant without its match. The long note is there
 * to be cut off.
 */
const TOOLS: Tool[] = [
  {
    name: 'Issues',
    calls: 120,
    children: [
      { name: 'create_issue', calls: 20, note: 'Opens an issue in a repository' },
      { name: 'list_issues', calls: 100 },
    ],
  },
  {
    name: 'search_code',
    calls: 9,
    note: 'Finds text in every repository that the account may read, with the lines around each match and a link to the file',
  },
  { name: 'get_user', calls: 31, note: 'The signed-in account' },
];

/**
 * Each level is indented by 18 pixels: a top row gets 0 and its child 18. Rows without children
 * get no button. The aria-expanded attribute also turns the arrow through its class, so removing
 * it would freeze the arrow as well.
 */
const ToolName = ({ row }: { row: Row<Tool> }) => (
  <span className="flex items-center gap-1" style={{ paddingLeft: row.depth * 18 }}>
    {row.getCanExpand() && (
      <button
        aria-label="Show its tools"
        aria-expanded={row.getIsExpanded()}
        className="text-faint aria-expanded:rotate-90"
        onClick={row.getToggleExpandedHandler()}
      >
        <ChevronRight className="size-3.5" />
      </button>
    )}
    {row.original.name}
  </span>
);

const columns: ColumnDef<Tool>[] = [
  {
    accessorKey: 'name',
    minSize: 140,
    header: ({ column }) => <SortableHeader column={column} title="Name" />,
    cell: ToolName,
  },
  { accessorKey: 'calls', header: ({ column }) => <SortableHeader column={column} title="Calls" /> },
  { accessorKey: 'note', header: 'Description', meta: { fillWidth: true, truncate: true } },
];

const COMMANDS = {
  placeholder: 'Type a command',
  groups: [
    {
      heading: 'Chats',
      items: [
        { id: 'new', label: 'New chat', icon: <Plus />, shortcut: 'Ctrl+N' },
        { id: 'folder', label: 'New folder', icon: <Plus />, disabled: true },
      ],
    },
    { heading: 'Application', items: [{ id: 'settings', label: 'Settings', icon: <Settings /> }] },
  ],
};

/**
 * The second row is marked as selected by its index. The footer adds the top rows only, 120 + 9 +
 * 31 = 160; adding the children too would count the calls of Issues twice.
 */
const PlainTable = () => (
  <Table>
    <TableCaption>Calls of this week</TableCaption>
    <TableHeader>
      <TableRow>
        <TableHead>Name</TableHead>
        <TableHead>Calls</TableHead>
      </TableRow>
    </TableHeader>
    <TableBody>
      {TOOLS.map(({ name, calls }, index) => (
        <TableRow key={name} data-state={index === 1 ? 'selected' : undefined}>
          <TableCell>{name}</TableCell>
          <TableCell>{calls}</TableCell>
        </TableRow>
      ))}
    </TableBody>
    <TableFooter>
      <TableRow>
        <TableCell>All</TableCell>
        <TableCell>{TOOLS.reduce((sum, { calls }) => sum + calls, 0)}</TableCell>
      </TableRow>
    </TableFooter>
  </Table>
);

/**
 * Paged replaces the tools with 51 rows at 8 to a page, which makes six full pages and a seventh
 * with 3, so a partly filled last page can be seen. For a row without children getSubRows returns
 * undefined, which makes it a leaf.
 */
export const entries = [
  entry(PlainTable, {
    id: 'table',
    name: 'Table',
    category,
    description: 'With a selected row, a footer and a caption.',
    wrapper: Column,
  }),
  entry(DataTable<Tool>, {
    id: 'data-table',
    name: 'Data table',
    category,
    description: 'Sorts, searches, pages and shows trees.',
    layout: 'top',
    controls: { globalFilter: '', pagination: false, noBorder: false },
    sample: { columns, data: TOOLS, getSubRows: ({ children }) => children },
    variants: {
      'Search for a child': { globalFilter: 'opens' },
      Paged: {
        pagination: true,
        pageSize: 8,
        data: Array.from({ length: 51 }, (_, calls) => ({ name: `tool_${calls}`, calls })),
      },
      'No border': { noBorder: true },
      Collapsed: { defaultExpanded: false },
      Empty: { data: [] },
    },
  }),
  entry(VirtualList<number>, {
    id: 'virtual-list',
    name: 'Virtual list',
    category,
    description: 'Ten thousand rows, of which only those in view are drawn.',
    wrapper: Box,
    sample: {
      items: Array.from({ length: 10_000 }, (_, index) => index + 1),
      getKey: String,
      estimateSize: 37,
      renderItem: (row) => <p className="border-line border-b px-3 py-2">Row {row}</p>,
    },
  }),
  entry(Command, {
    id: 'command',
    name: 'Command list',
    category,
    description: 'A list with a search field.',
    wrapper: Box,
    sample: COMMANDS,
    events: { onChoose: 'log' },
  }),
  entry(CommandDialog, {
    id: 'command-dialog',
    name: 'Command dialog',
    category,
    description: 'The same as a dialog.',
    controls: { open: true },
    sample: COMMANDS,
    events: { onChoose: 'log', onOpenChange: (_, open) => ({ open }) },
  }),
];
