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
import { useState, type ReactNode } from 'react';
import { Button } from '../../components/ui/button.tsx';
import { entry } from '../registry/entry.ts';
import { MARKDOWN_TOUR, PLAN, PYTHON, TYPESCRIPT } from '../samples/texts.ts';

const Box = ({ children }: { children: ReactNode }) => (
  <div className="border-line h-[500px] w-full overflow-hidden rounded-lg border">{children}</div>
);
const IN_BOX = { category: 'Fullscreen', layout: 'top', wrapper: Box, events: { onClose: 'log' } } as const;
const EMBEDDED = { isOpen: true, embedded: true };

function Launcher({
  label,
  children,
}: {
  label: string;
  children: (frame: { isOpen: boolean; onClose: () => void }) => ReactNode;
}) {
  const [isOpen, setOpen] = useState(true);
  return (
    <>
      <Button onClick={() => setOpen(true)}>{label}</Button>
      {children({ isOpen, onClose: () => setOpen(false) })}
    </>
  );
}

function DocumentLauncher(props: {
  content: string;
  variant: 'response' | 'plan';
  onOpenUrl?: (url: string) => void;
  onOpenFile?: (path: string) => void;
}) {
  return (
    <Launcher label="Open Document Overlay">
      {(frame) => <DocumentFormattedMarkdownOverlay {...frame} {...props} />}
    </Launcher>
  );
}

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

function TableLauncher(props: { title: string; subtitle?: string }) {
  return (
    <Launcher label="Open Data Table">
      {(frame) => (
        <DataTableOverlay {...frame} {...props}>
          <SampleDataTable />
        </DataTableOverlay>
      )}
    </Launcher>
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

export const entries = [
  entry(DocumentLauncher, {
    id: 'document-overlay',
    name: 'Document',
    category: 'Fullscreen',
    description: 'A response or a plan, laid out as a page.',
    controls: { content: MARKDOWN_TOUR, variant: { options: ['response', 'plan'] } },
    events: { onOpenUrl: 'log', onOpenFile: 'log' },
    variants: { Plan: { content: PLAN, variant: 'plan' } },
  }),
  entry(CodePreviewOverlay, {
    ...IN_BOX,
    id: 'code-overlay',
    name: 'Code',
    description: 'A file with colours and line numbers.',
    sample: EMBEDDED,
    controls: { content: TYPESCRIPT, filePath: 'src/auth/tokens.ts', mode: { options: ['read', 'write'] } },
    variants: {
      Python: { content: PYTHON, filePath: 'users.py', mode: 'write' },
      'Part of a file': { startLine: 120, numLines: 12, totalLines: 480 },
      Failed: { content: '', error: 'The file does not exist.' },
    },
  }),
  entry(MultiDiffPreviewOverlay, {
    ...IN_BOX,
    id: 'multi-diff-overlay',
    name: 'Changes',
    description: 'What a turn changed, by file or change by change.',
    sample: { ...EMBEDDED, changes: CHANGES },
    controls: { consolidated: true },
    variants: {
      Focused: { consolidated: false, focusedChangeId: 'change-3' },
      Single: { changes: CHANGES.slice(0, 1) },
    },
  }),
  entry(TerminalPreviewOverlay, {
    ...IN_BOX,
    id: 'terminal-overlay',
    name: 'Command',
    description: 'A command or a search with its output.',
    sample: EMBEDDED,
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
    ...IN_BOX,
    id: 'json-overlay',
    name: 'JSON',
    description: 'A value as a tree, with JSON inside its texts opened up.',
    sample: {
      ...EMBEDDED,
      data: { user: { name: 'Ada', roles: ['admin'], settings: '{"theme":"dark"}' }, seats: 12, trial: null },
    },
    controls: { title: 'Account' },
    variants: { 'Long list': { data: Array.from({ length: 2000 }, (_, id) => ({ id })) }, Empty: { data: undefined } },
  }),
  entry(GenericOverlay, {
    ...IN_BOX,
    id: 'generic-overlay',
    name: 'Result',
    description: 'Any other result, as Markdown.',
    sample: EMBEDDED,
    controls: { title: 'Fetched page', content: MARKDOWN_TOUR },
  }),
  entry(TableLauncher, {
    id: 'data-table-overlay',
    name: 'Data table',
    category: 'Fullscreen',
    description: 'A table at full size.',
    controls: { title: 'Permissions', subtitle: '8 tools' },
  }),
];
