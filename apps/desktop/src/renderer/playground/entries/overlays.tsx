import type { FileChange } from '@velto/ui';
import {
  CodePreviewOverlay,
  DataTableOverlay,
  DocumentFormattedMarkdownOverlay,
  GenericOverlay,
  JSONPreviewOverlay,
  MultiDiffPreviewOverlay,
  TerminalPreviewOverlay,
} from '@velto/ui/previews';
import { entry } from '../registry/entry.ts';
import { MARKDOWN_TOUR, PLAN, PYTHON, TYPESCRIPT } from '../samples/texts.ts';

const OPEN = { category: 'Fullscreen', layout: 'full', events: { onClose: 'log' } } as const;
const isOpen = true;

const PERMISSION_LOOKS = {
  allowed: 'bg-success/12 text-success-ink',
  ask: 'bg-info/12 text-info-ink',
  blocked: 'bg-destructive/12 text-destructive-ink',
};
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

const CHANGES: FileChange[] = [
  {
    id: 'change-1',
    filePath: 'src/auth/index.ts',
    toolType: 'Edit',
    original: 'return store.get(id);',
    modified: 'const token = await store.get(id);\nreturn isFresh(token) ? token : refresh(id);',
  },
  {
    id: 'change-2',
    filePath: 'src/auth/oauth.ts',
    toolType: 'Edit',
    original: 'clientId: string;',
    modified: 'clientId: string;\nscopes?: string[];',
  },
  { id: 'change-3', filePath: 'src/auth/tokens.ts', toolType: 'Write', original: '', modified: TYPESCRIPT },
  {
    id: 'change-4',
    filePath: 'src/auth/index.ts',
    toolType: 'Edit',
    original: 'const RETRIES = 1;',
    modified: 'const RETRIES = 3;',
  },
];

const SEARCH_RESULTS = {
  status: 'success',
  data: {
    results: ['Signing in', 'Refreshing tokens', 'Rate limits'].map((title, id) => ({
      id,
      title,
      score: (9 - id) / 10,
      tags: ['auth', 'guide'],
    })),
    pagination: { page: 1, perPage: 3, total: 42, totalPages: 14 },
    meta: { requestId: 'req_01', durationMs: 38, cacheHit: true },
  },
};

export const entries = [
  entry(DocumentFormattedMarkdownOverlay, {
    ...OPEN,
    id: 'document-overlay',
    name: 'Document',
    sample: { isOpen },
    description: 'A response or a plan, laid out as a page.',
    controls: { content: MARKDOWN_TOUR, variant: { options: ['response', 'plan'] } },
    events: { onClose: 'log', onOpenUrl: 'log', onOpenFile: 'log' },
    variants: { Plan: { content: PLAN, variant: 'plan' } },
  }),
  entry(CodePreviewOverlay, {
    ...OPEN,
    id: 'code-overlay',
    name: 'Code',
    description: 'A file with colours and line numbers.',
    sample: { isOpen },
    controls: { content: TYPESCRIPT, filePath: 'src/auth/tokens.ts', mode: { options: ['read', 'write'] } },
    variants: {
      Python: { content: PYTHON, filePath: 'users.py', mode: 'write' },
      'Part of a file': { startLine: 120, numLines: 12, totalLines: 480 },
      Failed: { content: '', error: 'The file does not exist.' },
    },
  }),
  entry(MultiDiffPreviewOverlay, {
    ...OPEN,
    id: 'multi-diff-overlay',
    name: 'Changes',
    description: 'What a turn changed, by file or change by change.',
    sample: { isOpen, changes: CHANGES },
    controls: { consolidated: true },
    variants: {
      Focused: { consolidated: false, focusedChangeId: 'change-3' },
      Single: { changes: CHANGES.slice(0, 1) },
    },
  }),
  entry(TerminalPreviewOverlay, {
    ...OPEN,
    id: 'terminal-overlay',
    name: 'Command',
    description: 'A command or a search with its output.',
    sample: { isOpen },
    controls: {
      command: 'npm test',
      output: '\u001B[32m✓\u001B[0m tokens.test.ts (5 tests)\n\n5 passed, 0 failed',
      exitCode: 0,
    },
    variants: {
      Matches: {
        toolType: 'grep',
        command: 'refresh',
        output: 'src/auth/index.ts:14:  return refresh(id);',
        exitCode: undefined,
      },
      Files: {
        toolType: 'glob',
        command: 'src/**/*.ts',
        output: 'src/auth/index.ts\nsrc/auth/oauth.ts',
        exitCode: undefined,
      },
      Failed: { command: 'npm run deploy', output: 'Error: access denied', exitCode: 1, error: 'The command failed.' },
    },
  }),
  entry(JSONPreviewOverlay, {
    ...OPEN,
    id: 'json-overlay',
    name: 'JSON',
    description: 'A value as a tree, with JSON inside its texts opened up.',
    sample: {
      isOpen,
      data: { user: { name: 'Ada', roles: ['admin'], settings: '{"theme":"dark"}' }, seats: 12, trial: null },
    },
    controls: { title: 'Account' },
    variants: {
      'Search results': { title: 'Search results', data: SEARCH_RESULTS },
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
    controls: { title: 'Fetched page', content: MARKDOWN_TOUR },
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
