/*
 * Draws two entries on shadows: a gallery of the approved classes and an audit of shadows written
 * by hand. Both work from raw text, the gallery from the stylesheet as the module loads, the audit
 * from component sources once a button is pressed. Audit results and the runtime record share one
 * shape, so the same section and card draw both. The filter lives in CustomShadowsAudit and
 * applies to both sections.
 */
import { useState, useTransition } from 'react';
import { BROWSER_LIVE_FX_BORDER } from '../../../shared/browser-live-fx.ts';
import { Button } from '../../components/ui/button.tsx';
import { Badge } from '../../components/ui/display/badge.tsx';
import styleSheet from '../../styles/index.css?raw';
import { entry } from '../registry/entry.ts';
import { Segments } from './Segments.tsx';

const category = 'Custom Shadows';
const GRID = 'grid gap-4 md:grid-cols-2 xl:grid-cols-3';
const CARD = 'border-line-strong flex flex-col gap-2 rounded-lg border p-3';
/**
 * Looked up by the class name found in the stylesheet. A class without a note still gets its card,
 * with an empty paragraph.
 */
const NOTES: Record<string, string> = {
  'shadow-none': 'No shadow — explicit opt-out.',
  'shadow-xs': 'Lifts a small part off its ground: a tab, a thumb.',
  'shadow-sm': 'Cards and tooltips.',
  'shadow-lg': 'All that floats: menus, popovers, dialogs, toasts.',
};
/**
 * Reads the classes from the stylesheet, so a new variable there appears without an edit here. A
 * line "--shadow-sm: 0 1px 2px red;" gives ['shadow-sm', '0 1px 2px red'], as slice(1) drops the
 * full match. The pattern wants a declaration on one line and a name without a second hyphen.
 * 'shadow-none' is put first by hand.
 */
const APPROVED = [
  ['shadow-none', 'none'],
  ...[...styleSheet.matchAll(/--(shadow-\w+): (.+);/g)].map((match) => match.slice(1)),
];
/**
 * Without the eager option the glob gives a map from path to loader, so no source is fetched until
 * the audit calls the loaders. The raw query and the default import make a loader resolve to the
 * file's text. Vite reads the patterns statically, so they must stay literals.
 */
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
    <p className="text-muted col-span-full">
      Use these classes instead of arbitrary shadow values or inline box-shadow styles.
    </p>
    {APPROVED.map(([name = '', value]) => (
      <section key={name} className={CARD}>
        <code className="font-mono">{name}</code>
        <p className="text-muted">{NOTES[name]}</p>
        <Surface boxShadow={value} />
      </section>
    ))}
  </div>
);

/**
 * Loads the sources in parallel, so one failed load rejects the whole search. The pattern spans a
 * full line, giving at most one finding per line, and the border is looked for on that line alone.
 * For example, "border shadow-[0_1px_2px_red]" yields kind 'arbitrary', shadow '0 1px 2px red' and
 * a border; the underscores become spaces because CSS needs them.
 */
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

/**
 * Derived from the search, so a field added there must also be filled in RUNTIME_SHADOWS.
 */
type ShadowSpec = Awaited<ReturnType<typeof findCustomShadows>>[number];

/**
 * Listed by hand, since the globs cover neither the main process nor the shared folder. The value
 * comes from the shared constant and so follows its changes.
 */
const RUNTIME_SHADOWS: ShadowSpec[] = [
  {
    file: 'main/browser-panes + shared/browser-live-fx',
    kind: 'runtime',
    shadow: BROWSER_LIVE_FX_BORDER.boxShadow,
    hasExplicitBorder: true,
  },
];
const FILTERS = { all: 'All', 'shadow-only': 'Shadow-only (no explicit border)' };

const ShadowSpecCard = ({ file, kind, shadow, hasExplicitBorder }: ShadowSpec) => (
  <section className={CARD}>
    <p className="truncate font-medium">{file.split('/').at(-1)}</p>
    <p className="text-faint truncate text-xs">{file}</p>
    <p className="flex gap-1">
      <Badge variant={kind === 'arbitrary' ? 'destructive' : 'secondary'}>{kind.toUpperCase()}</Badge>
      <Badge variant="secondary">Border: {hasExplicitBorder ? 'Yes' : 'No'}</Badge>
    </p>
    <code className="bg-fill-1 rounded-md p-2 font-mono text-sm wrap-anywhere">{shadow}</code>
    <Surface boxShadow={shadow} />
  </section>
);

function Section({ title, specs, isShadowOnly }: { title: string; specs: ShadowSpec[]; isShadowOnly: boolean }) {
  // Drops a finding just when the filter is on and it has a border. The runtime record has one, so
  // its section then reads 0/1 and shows the note for an empty list.
  const shown = specs.filter(({ hasExplicitBorder }) => !(isShadowOnly && hasExplicitBorder));
  return (
    <>
      <h3 className="mt-5 mb-2 flex justify-between font-semibold">
        {title}
        <span className="text-faint font-normal">
          {shown.length}/{specs.length} items
        </span>
      </h3>
      {shown.length === 0 && <p className={`${CARD} text-muted`}>No items in this section match the current filter.</p>}
      <div className={GRID}>
        {shown.map((spec, index) => (
          <ShadowSpecCard key={index} {...spec} />
        ))}
      </div>
    </>
  );
}

function CustomShadowsAudit() {
  // Undefined means not searched yet and keeps the button; an empty array is a finished search and
  // shows the section with 0/0.
  const [found, setFound] = useState<ShadowSpec[]>();
  // Stays pending until the async search settles, which keeps the button disabled and prevents a
  // second run meanwhile.
  const [isSearching, search] = useTransition();
  const [filter, setFilter] = useState<keyof typeof FILTERS>('all');
  const isShadowOnly = filter === 'shadow-only';
  return (
    <div className="mx-auto max-w-300">
      <p className="text-muted mb-3">
        What still draws a shadow of its own, with its value and its border. An item leaves the list once it uses an
        approved class.
      </p>
      <div className="mb-3 flex items-center gap-2">
        Filter: <Segments labels={FILTERS} value={filter} onChange={setFilter} />
      </div>
      {found ? (
        <Section title="Active UI components" specs={found} isShadowOnly={isShadowOnly} />
      ) : (
        <Button disabled={isSearching} onClick={() => search(async () => setFound(await findCustomShadows()))}>
          {isSearching ? 'Searching…' : 'Search the sources'}
        </Button>
      )}
      <Section title="Runtime overlays (main process)" specs={RUNTIME_SHADOWS} isShadowOnly={isShadowOnly} />
    </div>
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
    description:
      'Review remaining components/runtime overlays with unresolved custom shadow styles and border strategies.',
  }),
];
