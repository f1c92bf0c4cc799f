import {
  CodeBlock,
  CollapsibleMarkdownProvider,
  InlineCode,
  Markdown,
  PlatformProvider,
  type PlatformActions,
} from '@velto/ui';
import { CodeEditor, ImageCardStack } from '@velto/ui/previews';
import { useState, type ReactNode } from 'react';
import { TableOfContents } from '../../components/files/TableOfContents.tsx';
import { entry } from '../registry/entry.ts';
import { samplePicture } from '../samples/picture.ts';
import { CODE_HEAVY, fenced, MARKDOWN_TOUR, PYTHON, TYPESCRIPT } from '../samples/texts.ts';

/**
 * ratio is width over height, so a 1200 by 900 picture gets about 1.33 and an upright one of 900
 * by 1200 gets 0.75. The same two sizes go to samplePicture, which keeps the ratio true to the
 * image.
 */
const picture = (label: string, width: number, height: number, from: string, to: string) => ({
  label,
  ratio: width / height,
  src: samplePicture(width, height, from, to),
});

const CARDS = [
  picture('Lake', 1200, 900, '#38bdf8', '#1e3a8a'),
  picture('Forest', 900, 1200, '#86efac', '#14532d'),
  picture('Dunes', 1400, 900, '#fde68a', '#b45309'),
  picture('Dusk', 1200, 900, '#f9a8d4', '#581c87'),
  picture('Rocks', 1200, 900, '#cbd5e1', '#334155'),
];
/**
 * Gives each card a file path in place of its image source, numbered from 1: Lake is gallery-1.png
 * and Rocks is gallery-5.png. The order must stay that of CARDS, because the position is what
 * leads from a path back to its picture.
 */
const GALLERY = CARDS.map(({ label }, index) => ({ label, src: `/mock/images/gallery-${index + 1}.png` }));

/**
 * The delay in milliseconds before a picture read settles, whether it succeeds or fails.
 */
const READ_MS = 120;

/**
 * Answers file reads from the samples in memory, without touching the disk.
 */
const ACTIONS: PlatformActions = {
  async onReadFileDataUrl(path) {
    await new Promise((resolve) => setTimeout(resolve, READ_MS));
    // For an unknown path findIndex gives -1, and CARDS[-1] is undefined, which leads to the error
    // below. The 'Missing image' variant takes this way with gone.png, while gallery-2.png finds
    // index 1 and returns the Forest picture.
    const card = CARDS[GALLERY.findIndex(({ src }) => src === path)];
    if (!card) throw new Error(`Mock image not found for: ${path}`);
    return card.src;
  },
  // Only the ending of the path counts: '.md' gives the Markdown tour and any other path the small
  // HTML report, so this read does not fail for an unknown file.
  onReadFile: async (path) => (path.endsWith('.md') ? MARKDOWN_TOUR : '<h1>Weekly report</h1><p>All is well.</p>'),
};

const Column = ({ children }: { children: ReactNode }) => (
  <PlatformProvider actions={ACTIONS}>
    <div className="mx-auto w-full max-w-[720px] p-4">{children}</div>
  </PlatformProvider>
);
/**
 * Spread first in each entry, so that an entry can replace a part of it. The collapsible Markdown
 * entry does so with wrapper and therefore has neither the column nor ACTIONS around it.
 */
const IN_COLUMN = { category: 'Markdown', layout: 'top', wrapper: Column } as const;

/**
 * Each column key names a field of the rows. The table, spreadsheet and JSON samples all use this
 * one object, so a change shows in all three.
 */
const INVOICES = {
  title: 'Open invoices',
  columns: [
    { key: 'customer', label: 'Customer' },
    { key: 'due', label: 'Due', type: 'date' },
    { key: 'amount', label: 'Amount', type: 'currency' },
    { key: 'state', label: 'State', type: 'badge' },
  ],
  rows: [
    { customer: 'Acme', due: '2026-03-31', amount: 1250.5, state: 'late' },
    { customer: 'Globex', due: '2026-04-02', amount: 80, state: 'sent' },
  ],
};

/**
 * Returns an object with children rather than the bare text, so the result can serve directly as
 * the controls or a variant of a Markdown entry. PARITY needs just the text and reads children
 * from it.
 */
const block = (language: string, fields: object) => ({ children: fenced(language, JSON.stringify(fields, null, 2)) });

/**
 * Never throws: text that is not JSON, such as 'Lake, Forest', and JSON that is not an array both
 * give an empty list. Entries without a string src are dropped, and the optional chaining lets a
 * null entry through the test without an error. Only src is checked, so label and ratio come
 * through as they were typed.
 */
function parseCards(json: string): typeof CARDS {
  try {
    const parsed: unknown = JSON.parse(json);
    return Array.isArray(parsed) ? parsed.filter((card) => typeof card?.src === 'string') : [];
  } catch {
    return [];
  }
}

/**
 * Owns the index of the top card, counted from 0 and shown from 1. ImageCardStack reports each
 * swipe through onIndexChange and gets the new index back as a prop.
 */
function CardStack({ cards, maxRotate }: { cards: typeof CARDS; maxRotate: number }) {
  const [index, setIndex] = useState(0);
  return (
    <>
      <p className="text-muted mb-6 flex justify-between">
        <span>
          Active card: {index + 1} / {cards.length}
        </span>
        <span>Swipe left/right on top card</span>
      </p>
      {cards.length > 0 ? (
        <ImageCardStack
          items={cards}
          currentIndex={index}
          onIndexChange={setIndex}
          maxRotate={maxRotate}
          maxHeight={320}
        />
      ) : (
        <p className="text-faint p-12 text-center">Invalid or empty items JSON</p>
      )}
    </>
  );
}

/**
 * The JSON text is also the key, so any edit mounts a new CardStack that starts at index 0.
 * Otherwise an index of 4 could outlive an edit that leaves two cards. Changing maxRotate alone
 * keeps the current card.
 */
const ImageCardStackPlayground = ({ items, maxRotate }: { items: string; maxRotate: number }) => (
  <CardStack key={items} cards={parseCards(items)} maxRotate={maxRotate} />
);

const MANIFEST = JSON.stringify(
  {
    name: 'shop',
    version: '1.0.0',
    dependencies: { react: '^19', zod: '^4' },
    scripts: { start: 'vite', test: 'vitest' },
  },
  null,
  2,
);
/**
 * Puts a diagram and a two-picture gallery into one text, so that the behaviour listed at its top
 * can be compared on both.
 */
const PARITY = `# Rich block parity

Both blocks should behave alike:

- A tap or a click opens it fullscreen.
- There the wheel or a pinch zooms, dragging pans and a double click resets.
- Cmd or Ctrl with plus, minus and zero do the same.

## Diagram

${fenced('mermaid', 'graph LR\n  Ask --> Plan --> Check{Approved?}\n  Check -->|yes| Do\n  Check -->|no| Revise')}
## Images

${block('image-preview', { title: 'Parity Check', items: GALLERY.slice(0, 2) }).children}`;

/**
 * Markdown is registered more than once, each time with its own id. Variants name only the
 * controls they change. The handlers for onHeadingClick and onChange return objects keyed by a
 * control, cursorLine and value, so a rename of either control has to be made in both places.
 */
export const entries = [
  entry(Markdown, {
    ...IN_COLUMN,
    id: 'markdown',
    name: 'Markdown',
    description: 'The text of an answer.',
    controls: { children: MARKDOWN_TOUR, isStreaming: false },
    variants: { 'Code-heavy': { children: CODE_HEAVY }, 'Rich block parity': { children: PARITY } },
    events: { onUrlClick: 'log', onFileClick: 'log' },
  }),
  entry(Markdown, {
    ...IN_COLUMN,
    id: 'markdown-collapsible',
    name: 'Markdown with sections that close',
    description: 'A press on a heading hides what stands under it.',
    wrapper: CollapsibleMarkdownProvider,
    controls: { children: MARKDOWN_TOUR, collapsible: true },
  }),
  entry(TableOfContents, {
    ...IN_COLUMN,
    id: 'table-of-contents',
    name: 'Table of contents',
    description: 'The outline of a text, with the heading that the cursor is under.',
    controls: { content: MARKDOWN_TOUR, cursorLine: 1 },
    events: { onHeadingClick: (_, cursorLine) => ({ cursorLine }) },
  }),
  entry(Markdown, {
    ...IN_COLUMN,
    id: 'rich-blocks',
    name: 'Rich blocks',
    description: 'Fenced blocks that are drawn as what they describe.',
    controls: block('datatable', INVOICES),
    variants: {
      Spreadsheet: block('spreadsheet', INVOICES),
      Images: block('image-preview', { title: 'Gallery', items: GALLERY }),
      'Missing image': block('image-preview', { src: '/mock/images/gone.png' }),
      Page: block('html-preview', { src: '/mock/report.html' }),
      Document: block('markdown-preview', { src: '/mock/notes.md' }),
      JSON: block('json', INVOICES),
      Diff: { children: fenced('diff', ' const a = 1;\n-const b = 2;\n+const b = 3;') },
      Formula: { children: fenced('latex', String.raw`\int_0^1 x^2\,dx = \frac{1}{3}`) },
      Diagram: { children: fenced('mermaid', 'graph LR\n  Ask --> Plan --> Do') },
    },
  }),
  entry(CodeBlock, {
    ...IN_COLUMN,
    id: 'code-block',
    name: 'Code block',
    description: 'Coloured code that can be copied.',
    controls: { code: TYPESCRIPT, language: 'typescript' },
    variants: { Python: { code: PYTHON, language: 'python' }, JSON: { code: MANIFEST, language: 'json' } },
  }),
  entry(InlineCode, {
    ...IN_COLUMN,
    id: 'inline-code',
    name: 'Inline code',
    description: 'Code within a line.',
    controls: { children: 'npm start' },
  }),
  entry(CodeEditor, {
    ...IN_COLUMN,
    id: 'code-editor',
    name: 'Code editor',
    description: 'A text area with colours.',
    controls: { value: TYPESCRIPT, language: 'ts', readOnly: false },
    events: { onChange: (_, value) => ({ value }) },
  }),
  entry(ImageCardStackPlayground, {
    ...IN_COLUMN,
    id: 'image-card-stack',
    name: 'Image cards',
    description: 'Pictures to swipe through.',
    controls: { items: JSON.stringify(CARDS, null, 2), maxRotate: { value: 5, min: 0, max: 20 } },
    variants: { 'Not JSON': { items: 'Lake, Forest' } },
  }),
];
