/*
 * Registers the fullscreen overlays as playground entries, each held open over sample content. The
 * shared options put them in one category and log their close event, while each entry supplies its
 * own sample props, controls and named variants. Nothing here holds state: `isOpen` is a constant,
 * so a close request is logged and doesn't change that prop. The data table overlay is the one
 * that gets its body as children, from a small table built below.
 */
import { DataTableOverlay } from '@velto/ui';
import {
  CodePreviewOverlay,
  DocumentFormattedMarkdownOverlay,
  GenericOverlay,
  JSONPreviewOverlay,
  MultiDiffPreviewOverlay,
  TerminalPreviewOverlay,
} from '@velto/ui/previews';
import { entry } from '../registry/entry.ts';
import { ANALYSIS, FETCHED_PAGE, PLAN, PYTHON_MODULE, TYPESCRIPT, TYPESCRIPT_MODULE } from '../samples/texts.ts';
import { MULTI_FILE_CHANGES, SINGLE_CHANGE } from '../samples/tool-results/changes.ts';
import { FAILED_DEPLOYMENT, FILE_LIST, SEARCH_MATCHES, TEST_RUN } from '../samples/tool-results/outputs.ts';
import { ACCOUNT_DATA, SEARCH_RESULTS } from '../samples/tool-results/values.ts';

/**
 * Spread first into each entry, so an entry's own keys replace these whole. An entry that sets
 * `events` loses this `onClose` unless it repeats it, which is why the document overlay lists
 * `onClose` beside its two other events.
 */
const OPEN = { category: 'Fullscreen', layout: 'full', events: { onClose: 'log' } } as const;
/**
 * Named after the prop so that each `sample` can use the shorthand `{ isOpen }`.
 */
const isOpen = true;

/**
 * Indexed by the second item of each row in TOOLS. A permission used there without a key here
 * would put "undefined" into the class name, though the literal types let the compiler catch it
 * first.
 */
const PERMISSION_LOOKS = {
  allowed: 'bg-success/12 text-success-ink',
  ask: 'bg-info/12 text-info-ink',
  blocked: 'bg-destructive/12 text-destructive-ink',
};
/**
 * `as const` keeps the permissions as literals, which the lookup in PERMISSION_LOOKS needs. The
 * first item of a row serves as its React key and must stay unique. The subtitle '8 tools' in the
 * data table entry is written by hand, so adding or removing a row means changing it too.
 */
const TOOLS = [
  ['Read', 'allowed', 'Read files from disk'],
  ['Write', 'ask', 'Write files to disk'],
  ['Edit', 'ask', 'Edit existing files'],
  ['Bash', 'ask', 'Execute shell commands'],
  ['Grep', 'allowed', 'Search file contents'],
  ['Glob', 'allowed', 'Find files by pattern'],
  ['WebFetch', 'allowed', 'Fetch URL content'],
  ['WebSearch', 'blocked', 'Search the web'],
] as const;

/**
 * Cell padding comes from the descendant selectors on the table element, so the cells themselves
 * carry only their own colour and font.
 */
function SampleDataTable() {
  return (
    <table className="w-full text-left [&_td]:px-5 [&_td]:py-2 [&_th]:px-5 [&_th]:py-2">
      <thead>
        <tr>
          <th>Tool</th>
          <th>Permission</th>
          <th>Description</th>
        </tr>
      </thead>
      <tbody>
        {TOOLS.map(([tool, permission, description]) => (
          <tr key={tool} className="border-line border-t">
            <td className="font-mono text-sm">{tool}</td>
            <td>
              <span className={`rounded-full px-2 py-0.5 text-sm ${PERMISSION_LOOKS[permission]}`}>{permission}</span>
            </td>
            <td className="text-muted">{description}</td>
          </tr>
        ))}
      </tbody>
    </table>
  );
}

export const entries = [
  entry(DocumentFormattedMarkdownOverlay, {
    ...OPEN,
    id: 'document-overlay',
    name: 'Document',
    sample: { isOpen },
    description: 'A response or a plan, laid out as a page.',
    controls: { content: ANALYSIS, variant: { options: ['response', 'plan'] } },
    events: { onClose: 'log', onOpenUrl: 'log', onOpenFile: 'log' },
    variants: { Plan: { content: PLAN, variant: 'plan' } },
  }),
  entry(CodePreviewOverlay, {
    ...OPEN,
    id: 'code-overlay',
    name: 'Code',
    description: 'A file with colours and line numbers.',
    sample: { isOpen },
    controls: { content: TYPESCRIPT_MODULE, filePath: 'src/auth/tokens.ts', mode: { options: ['read', 'write'] } },
    variants: {
      Python: { content: PYTHON_MODULE, filePath: 'pipeline.py', mode: 'write' },
      'Part of a file': { content: TYPESCRIPT, startLine: 120, numLines: 23, totalLines: 480 },
      Failed: { content: '', error: 'The file does not exist.' },
    },
  }),
  entry(MultiDiffPreviewOverlay, {
    ...OPEN,
    id: 'multi-diff-overlay',
    name: 'Changes',
    description: 'What a turn changed, by file or change by change.',
    sample: { isOpen, changes: MULTI_FILE_CHANGES },
    controls: { consolidated: true },
    variants: {
      Focused: { consolidated: false, focusedChangeId: 'change-3' },
      Single: { changes: [SINGLE_CHANGE] },
    },
  }),
  entry(TerminalPreviewOverlay, {
    ...OPEN,
    id: 'terminal-overlay',
    name: 'Command',
    description: 'A command or a search with its output.',
    sample: { isOpen },
    controls: { command: 'npm test', output: TEST_RUN, exitCode: 0 },
    variants: {
      Matches: { toolType: 'grep', command: 'token', output: SEARCH_MATCHES, exitCode: undefined },
      Files: { toolType: 'glob', command: 'src/**/*.ts', output: FILE_LIST, exitCode: undefined },
      Failed: { command: 'npm run deploy', output: FAILED_DEPLOYMENT, exitCode: 1, error: 'The command failed.' },
    },
  }),
  entry(JSONPreviewOverlay, {
    ...OPEN,
    id: 'json-overlay',
    name: 'JSON',
    description: 'A value as a tree, with JSON inside its texts opened up.',
    sample: { isOpen, data: ACCOUNT_DATA },
    controls: { title: 'Account' },
    variants: {
      'Search results': { title: 'Search results', data: SEARCH_RESULTS },
      'JSON in a text': { data: { settings: '{"theme":"dark"}', trial: null } },
      'Long list': { data: Array.from({ length: 2000 }, (_, id) => ({ id })) },
      Empty: { data: undefined },
    },
  }),
  entry(GenericOverlay, {
    ...OPEN,
    id: 'generic-overlay',
    name: 'Result',
    description: 'Any other result, as Markdown.',
    sample: { isOpen },
    controls: { title: 'Fetched page', content: FETCHED_PAGE },
  }),
  entry(DataTableOverlay, {
    ...OPEN,
    id: 'data-table-overlay',
    name: 'Data table',
    sample: { isOpen, children: <SampleDataTable /> },
    description: 'A table at full size.',
    controls: { title: 'Permissions', subtitle: '8 tools' },
  }),
];
