import { useState } from 'react';
import { Button } from '../../components/ui/button.tsx';
import { Badge } from '../../components/ui/display/badge.tsx';
import { Tabs, TabsList, TabsTrigger } from '../../components/ui/display/tabs.tsx';
import styleSheet from '../../styles/index.css?raw';
import { entry } from '../registry/entry.ts';

const category = 'Custom Shadows';
const GRID = 'grid gap-4 md:grid-cols-2 xl:grid-cols-3';
const CARD = 'border-line-strong flex flex-col gap-2 rounded-lg border p-3';
const NOTES: Record<string, string> = {
  'shadow-none': 'No shadow — explicit opt-out.',
  'shadow-xs': 'Lifts a small part off its ground: a tab, a thumb.',
  'shadow-sm': 'Cards and tooltips.',
  'shadow-lg': 'All that floats: menus, popovers, dialogs, toasts.',
};
const APPROVED = [
  ['shadow-none', 'none'],
  ...[...styleSheet.matchAll(/--(shadow-\w+): (.+);/g)].map((match) => match.slice(1)),
];
const SOURCES = import.meta.glob<string>(
  ['../../{components,pages}/**/*.tsx', '../../../../../../packages/ui/src/**/*.tsx', '!**/*.test.tsx'],
  { query: '?raw', import: 'default' },
);

const Surface = ({ boxShadow }: { boxShadow?: string }) => (
  <div className="bg-fill-1 rounded-md p-6">
    <div className="bg-paper text-muted rounded-md p-4 text-center" style={{ boxShadow }}>
      Preview surface
    </div>
  </div>
);

const ShadowShowcase = () => (
  <div className={GRID}>
    {APPROVED.map(([name = '', value]) => (
      <section key={name} className={CARD}>
        <code className="font-mono">{name}</code>
        <p className="text-muted">{NOTES[name]}</p>
        <Surface boxShadow={value} />
      </section>
    ))}
  </div>
);

async function findCustomShadows() {
  const files = await Promise.all(Object.entries(SOURCES).map(async ([path, read]) => ({ path, text: await read() })));
  return files.flatMap(({ path, text }) =>
    [...text.matchAll(/^.*(?:shadow-\[(.+?)\]|boxShadow: ['`](.+?)['`]).*$/gm)].map(([line, arbitrary, inline]) => ({
      file: path.replaceAll('../', ''),
      kind: arbitrary ? 'arbitrary' : 'inline',
      shadow: arbitrary?.replaceAll('_', ' ') ?? inline,
      hasExplicitBorder: /\b(border|ring-1)\b/.test(line),
    })),
  );
}

function CustomShadowsAudit() {
  const [found, setFound] = useState<Awaited<ReturnType<typeof findCustomShadows>>>();
  const [filter, setFilter] = useState('all');
  if (!found) return <Button onClick={() => void findCustomShadows().then(setFound)}>Search the sources</Button>;
  const shown = found.filter(({ hasExplicitBorder }) => filter === 'all' || !hasExplicitBorder);
  return (
    <>
      <Tabs value={filter} onValueChange={setFilter} className="mb-4 flex items-center justify-between">
        <TabsList>
          <TabsTrigger value="all">All</TabsTrigger>
          <TabsTrigger value="shadow-only">Shadow-only (no explicit border)</TabsTrigger>
        </TabsList>
        {shown.length}/{found.length} items
      </Tabs>
      <div className={GRID}>
        {shown.map(({ file, kind, shadow, hasExplicitBorder }, index) => (
          <section key={index} className={CARD}>
            <p className="truncate font-medium">{file}</p>
            <p className="flex gap-1">
              <Badge variant="destructive">{kind}</Badge>
              <Badge variant="secondary">Border: {hasExplicitBorder ? 'Yes' : 'No'}</Badge>
            </p>
            <code className="font-mono text-sm wrap-anywhere">{shadow}</code>
            <Surface boxShadow={shadow} />
          </section>
        ))}
      </div>
    </>
  );
}

export const entries = [
  entry(ShadowShowcase, {
    id: 'shadow-showcase',
    name: 'Shadow Showcase',
    category,
    layout: 'top',
    description: 'Canonical gallery of all approved shadow variants in the design system.',
  }),
  entry(CustomShadowsAudit, {
    id: 'custom-shadows-audit',
    name: 'Custom Shadows Audit',
    category,
    layout: 'top',
    description: 'Review remaining components with unresolved custom shadow styles and border strategies.',
  }),
];
