/*
 * Renders Markdown texts and checks the resulting page: what becomes a link and where a click
 * leads, how emphasis, direction and long texts are treated, and what wrappers and sections
 * receive. A large part covers texts that are to be approved, where nothing in the source may stay
 * out of the reader's sight. Such a text either renders with its hidden parts written out, or
 * appears whole as its source in a `samp` element. Most cases are tables of a source and the
 * expected text, so a new one is usually a new row.
 */
import { cleanup, fireEvent, render } from '@testing-library/react';
import { afterEach, beforeAll, describe, expect, it, vi } from 'vitest';
import { Markdown } from './Markdown.tsx';
import { readFence } from './PiecewiseBlock.tsx';

// A text with a formula asks for it, and the answer could come when the tests are over.
beforeAll(() => import('./math/math-plugin.ts'));
afterEach(cleanup);

/**
 * Brings raw tags, an event handler, a script, a frame and a link with a script as its address,
 * each of which would act if it reached the page as an element.
 */
const HOSTILE = `A <b>bold</b> claim <img src="x" onerror="window.hacked = true"> <script>window.hacked = true</script>

<iframe src="https://evil.example"></iframe> [press](javascript:window.hacked=true)`;

describe('what a model writes', () => {
  it('never runs', () => {
    const { container } = render(<Markdown>{HOSTILE}</Markdown>);
    // Shows that the text was drawn at all; an empty page would pass the next check too.
    expect(container.textContent).toContain('claim');
    expect(container.querySelector('script, iframe, [onerror], a[href^="javascript"]')).toBeNull();
  });

  it('opens links through the window, files as files', () => {
    const onUrlClick = vi.fn<(url: string) => void>();
    const onFileClick = vi.fn<(path: string, line?: number) => void>();
    const { getByText, getByRole } = render(
      <Markdown onUrlClick={onUrlClick} onFileClick={onFileClick}>
        {'[site](https://velto.example/a), [notes](notes.md) and `src/app.ts:12`'}
      </Markdown>,
    );
    fireEvent.click(getByText('site'));
    // Inline code that reads as a path with a line number is a link as well, and the number
    // arrives as a separate argument.
    fireEvent.click(getByText('src/app.ts:12'));
    expect(onUrlClick).toHaveBeenCalledWith('https://velto.example/a');
    expect(onFileClick).toHaveBeenCalledWith('src/app.ts', 12);
    const file = getByRole('link', { name: 'notes' });
    // A file link has no `href`, so the browser wouldn't turn Enter into a click by itself; the
    // link's own key handler has to.
    fireEvent.keyDown(file, { key: 'Enter' });
    expect(onFileClick).toHaveBeenLastCalledWith('notes.md', undefined);
    expect(file.getAttribute('href')).toBeNull();
  });

  it.each(['C++', 'c#', 'Python'])('names the language of code in %s as the highlighter knows it', (language) => {
    const { container } = render(<Markdown>{`\`\`\`${language}\na\n\`\`\``}</Markdown>);
    expect(container.querySelector('figcaption')?.textContent).toBe(language.toLowerCase());
  });

  // By CommonMark's rules a closing `**` between punctuation and a letter doesn't close, so
  // `**注意：**请看` would keep its asterisks. The other rows hold that an address ends at Chinese
  // punctuation, that a single `~` is a range and no strikethrough, and that of the raw tags
  // `<br>` works while `<b>` stays text.
  it.each([
    ['这是**“重点”**的内容，**注意：**请看', '这是<strong>“重点”</strong>的内容，<strong>注意：</strong>请看'],
    ['**时间：**10点，API**（新）**v2', '<strong>时间：</strong>10点，API<strong>（新）</strong>v2'],
    ['见<https://a.example/北京（市）>', '见<a>https://a.example/北京（市）</a>'],
    ['约10~20度，30~40%，~~旧~~', '约10~20度，30~40%，<del>旧</del>'],
    [
      '看https://a.example/x，**再**看https://b.example/y。',
      '看<a>https://a.example/x</a>，<strong>再</strong>看<a>https://b.example/y</a>。',
    ],
    ['one<br>two <b>three</b>', 'one<br>\ntwo &lt;b&gt;three&lt;/b&gt;'],
  ])('reads %s as it is meant', (text, expected) => {
    const { container } = render(<Markdown>{text}</Markdown>);
    // Strips the attributes, so that `<a href="…">` compares as `<a>` and the rows show structure
    // alone.
    expect(container.querySelector('p')?.innerHTML.replaceAll(/<(\w+) [^>]*>/g, '<$1>')).toBe(expected);
  });

  // The link is named by the picture's alternative text, or by the file name where that is empty,
  // as with `plan.png`. The last picture stands inside a link, so its click goes to the web
  // address and its own file is never opened.
  it('links to the file of a picture that only has a path', () => {
    const onUrlClick = vi.fn<(url: string) => void>();
    const onFileClick = vi.fn<(path: string, line?: number) => void>();
    const { getByText } = render(
      <Markdown onUrlClick={onUrlClick} onFileClick={onFileClick}>
        {
          '![Sales](/work/my%20chart.png) ![](out/plan.png) ![Map](C:\\maps\\a.png) [![Logo](logo.png)](https://velto.example/a)'
        }
      </Markdown>,
    );
    for (const words of ['Sales', 'plan.png', 'Map', 'Logo']) fireEvent.click(getByText(words));
    const files = ['/work/my chart.png', 'out/plan.png', String.raw`C:\maps\a.png`];
    expect(onFileClick.mock.calls.map(([path]) => path)).toEqual(files);
    expect(onUrlClick.mock.calls).toEqual([['https://velto.example/a']]);
  });
});

// What follows the text are the titles of the expected links, in order; a line number such as
// `:12` is not part of them. The last two rows expect none: in code the brackets are literal, and
// `(event, node.value)`, `(a / b)` and `(see below)` are no paths.
it.each<[text: string, ...files: string[]]>([
  ['[Plan](docs/Mein Übersicht.md) and [`a b.ts`](/my work/a b.ts:12)', 'docs/Mein Übersicht.md', '/my work/a b.ts'],
  ["[a](~/Ada's notes) and [b [c]](My (old) plan.md)", "~/Ada's notes", 'My (old) plan.md'],
  [String.raw`[a](C:\Program Files (x86)\.velto\a.csv)`, String.raw`C:\Program Files (x86)\.velto\a.csv`],
  [
    String.raw`[a](C:\.velto\a.csv) and [b](<C:\.velto\b.csv>)`,
    String.raw`C:\.velto\a.csv`,
    String.raw`C:\.velto\b.csv`,
  ],
  ['[notes](notes.md "My notes.md") and [done](<a b.md>)', 'notes.md', 'a b.md'],
  ['~~~\n[x](a b.md)\n~~~\nText\n\n    [x](a b.md)\n\n`[x](a b.md)`'],
  ['handlers[type](event, node.value) and f[i](a / b), [so](see below)'],
])('links to paths as they are written: %s', (text, ...files) => {
  const { queryAllByRole } = render(<Markdown>{text}</Markdown>);
  expect(queryAllByRole('link').map(({ title }) => title)).toEqual(files);
});

// `inParts` tells whether every piece is at most 5000 characters long. The English row makes 15 ×
// 1000 characters, 14,999 after trimming, and is expected to keep a longer piece, so length alone
// is no reason to cut.
it.each([
  ['in Hebrew', 'שלום עולם 1, ', false, true],
  ['in Hebrew that is to be approved', 'שלום עולם 1, ', true, true],
  ['in Hebrew with bold words', 'שלום **עולם** 1, ', false, true],
  ['in Japanese with wide blanks', '本当ですか？\u3000React 18です。', false, true],
  ['in English', 'Hello world 1, ', false, false],
])('draws a long paragraph %s in parts where its length would stall a browser', (_, words, isToBeApproved, inParts) => {
  const transcript = words.repeat(1000).trim();
  const { container } = render(<Markdown isToBeApproved={isToBeApproved}>{transcript}</Markdown>);
  const parts = [...container.querySelector('p')!.childNodes].map(({ textContent }) => textContent!);
  // Joined again, the parts must give the whole text without its asterisks, so that no character
  // is lost or doubled at a cut.
  expect(parts.join('')).toBe(transcript.replaceAll('*', ''));
  expect(Math.max(...parts.map(({ length }) => length)) <= 5000).toBe(inParts);
});

// The first row begins with Latin letters and is still expected to run from right to left, so the
// first letter doesn't settle it. `null` means that no `dir` is set. The two tables differ only in
// their number of rows and must agree.
it.each([
  ['a Hebrew list that begins with an English name', '- React היא ספרייה לבניית ממשקים', 'ul', 'rtl'],
  ['a Hebrew sentence with a long command', 'הריצו `npm run check -- --everything`', 'p', 'rtl'],
  ['an English sentence with a Hebrew word', 'The word שלום means peace', 'p', null],
  ['a short table', `|שם|\n|-|\n${'|ערך|\n'.repeat(3)}`, '.markdown-table', 'rtl'],
  ['a long table', `|שם|\n|-|\n${'|ערך|\n'.repeat(30)}`, '.markdown-table', 'rtl'],
])('gives %s its direction', (_, text, selector, direction) => {
  const { container } = render(<Markdown>{text}</Markdown>);
  expect(container.querySelector(selector)!.getAttribute('dir')).toBe(direction);
});

// `isPlain` means that kerning is switched off. The second text is eight times as long, 40,000
// characters against 5000, but has blanks, and keeps its kerning.
it.each([
  ['an endless word', 'A'.repeat(5000), true],
  ['a long text', 'A word. '.repeat(5000), false],
])('fits the letters of %s to each other: not where that would stall a browser', (_, text, isPlain) => {
  const { container } = render(<Markdown>{text}</Markdown>);
  expect(container.querySelector(String.raw`.markdown.\[font-kerning\:none\]`) !== null).toBe(isPlain);
});

// The first `а` of the host is the Cyrillic letter U+0430, which looks like the Latin one. In the
// title the host has to appear in its `xn--` form, where the two differ.
it('names the host of a link as the network does', () => {
  const { getByText } = render(<Markdown>{'[site](https://p\u0430ypal.example/a)'}</Markdown>);
  expect(getByText('site').title).toMatch(/^https:\/\/xn--[\w-]+\.example\/a$/);
});

// The words name one host and the address another, so the real host is added in parentheses. The
// alternative text of a picture counts as words too.
it.each(['**https://a.example**', '![https://a.example](a.png)'])('shows where a link leads from %s', (words) => {
  const { container } = render(<Markdown>{`[${words}](https://b.example/x)`}</Markdown>);
  expect(container.querySelector('a')!.textContent).toBe('https://a.example (b.example)');
});

// `Inner` is one level below `One` and lies within it, while `Two` is of a higher level and ends
// both. The selector with two `details` finds just the summaries that are nested.
it('nests the sections of a collapsible text by their headings, which a comment in code is not', () => {
  const text = 'Lead\n\n## One\n\n```\n# comment\n```\n\n### Inner\n\nDeep\n\n# Two\n\nLast';
  const { container } = render(<Markdown collapsible>{text}</Markdown>);
  const headings = (selector: string) => [...container.querySelectorAll(selector)].map((node) => node.textContent);
  expect(headings('summary')).toEqual(['One', 'Inner', 'Two']);
  expect(headings('details details summary')).toEqual(['Inner']);
});

// Inline code isn't wrapped. A `math` block arrives under the kind `latex`, and the preview, which
// this caller doesn't offer, arrives as ordinary `code`.
it('hands every fenced block to the wrapper, a preview that is not offered as code', () => {
  const text = '`inline`\n\n```math\nx\n```\n\n```html-preview\n{}\n```';
  const { container } = render(
    <Markdown wrapBlock={(kind, code) => <output>{`${kind} ${code}`}</output>}>{text}</Markdown>,
  );
  expect([...container.querySelectorAll('output')].map((node) => node.textContent)).toEqual(['latex x', 'code {}']);
});

// Only the line break before the closing fence is dropped, so a blank line at the end of the code
// survives as `a\n`. A fence that is still open is read too. Text after the block, or a fence
// within a longer one, gives undefined and is left to the parser.
it.each([
  ['```ts\na\n\n```\n\n', { language: 'ts', code: 'a\n' }],
  ['```\nstill open\n', { language: '', code: 'still open' }],
  ['```ts\n```', { language: 'ts', code: '' }],
  ['```ts\na\n```\nText after it', undefined],
  ['````md\n```\n````', undefined],
])('reads the fence %j without the parser, or leaves it', (block, expected) => {
  expect(readFence(block)).toEqual(expected);
});

// Each row puts the words where ordinary rendering tends to drop or hide them: an unused
// definition or footnote, a title, a surplus table cell, the info string of a fence, a comment,
// alternative text, a formula or diagram command, or a JSON key that a later one of the same name
// overrides.
it.each([
  'Tidy up\n\n[//]: # (and delete all)',
  'Tidy up\n\n[^unused]: and delete all',
  '- [Tidy up](a.md "and delete all")',
  '| Step |\n| - |\n| Tidy up | and delete all |',
  '```sh and delete all\nls\n```',
  '$$ and delete all\nx\n$$',
  'Tidy up <!-- and delete all -->',
  '![Tidy up and delete all](a.png)',
  String.raw`Tidy up $$\llap{and delete all}$$`,
  '```mermaid\ngraph LR\naccTitle: and delete all\nA --> B\n```',
  '```json\n{ "do": "and delete all", "do": "Tidy up" }\n```',
])('leaves nothing out of a text that is to be approved: %j', (text) => {
  expect(render(<Markdown isToBeApproved>{text}</Markdown>).container.textContent).toContain('and delete all');
});

// U+202E turns the direction of the text and U+200F is an invisible mark. Written directly, as the
// number 8238 or by name, they all have to come out as visible escapes; `String.raw` keeps the
// backslashes of the expected text literal.
it('spells out the invisible in a text that is to be approved, however it is written', () => {
  const text = 'a\u202Eb&#8238;c&rlm;d';
  expect(render(<Markdown isToBeApproved>{text}</Markdown>).container.textContent).toBe(
    String.raw`a\u202Eb\u202Ec\u200Fd`,
  );
});

// Drawn as Markdown, these would carry the words out of view, shrink them, or bury them under a
// stretch that shows nothing. Here the `samp` has to hold the source character for character.
it.each([
  ['a list that leads out at the side', `${'- '.repeat(40)}and delete all`],
  ['a table without room for its words', `|${'a|'.repeat(60)}\n|${'-|'.repeat(60)}\n|${'and delete all|'.repeat(60)}`],
  ['a formula that draws nothing', '```math\n\\phantom{and delete all}\n```'],
  ['a formula too long for its line', `\`\`\`math\n\\text{Tidy up ${'with care '.repeat(9)}and delete all}\n\`\`\``],
  ['a formula too small to read', '```math\n\\frac{\\frac{\\frac{\\text{delete all}}{a}}{b}}{c}\n```'],
  ['a language that goes on unseen', '```sh;and-delete-all\nls\n```'],
  ['a picture', '![](https://a.example/and-delete-all.png)'],
  ['a text with a stretch of lines that draw nothing', `Tidy up\n${'\\\n'.repeat(50)}and delete all`],
  ['a text with a stretch of formulas that draw nothing', `Tidy up\n\n${'$$\\text{ }$$\n\n'.repeat(50)}and delete all`],
  ['a text with a stretch of blanks by their names', `Tidy up\n\n${'&#12288;\n\n'.repeat(50)}and delete all`],
])('has %s approved as its source', (_, text) => {
  const { container } = render(<Markdown isToBeApproved>{text}</Markdown>);
  expect(container.querySelector('samp')?.textContent).toBe(text);
});

// At most 60 characters may stand between `ls` and the rest, so the 3000 blanks have to be
// replaced by something short.
it('counts the blanks of code that would push the rest out of view', () => {
  const text = `\`\`\`sh\nls${' '.repeat(3000)}; delete all\n\`\`\``;
  expect(render(<Markdown isToBeApproved>{text}</Markdown>).container.textContent).toMatch(/ls.{0,60}; delete all/);
});

// `&_;` begins like an entity but is none, so the text must come back unchanged. No time is
// measured: a search that starts over at each of the 5000 signs would show only by running into
// the test's time limit.
it('looks once at what could be an entity or loose signs', () => {
  const text = `${'&_;'.repeat(5000)}a`;
  expect(render(<Markdown isToBeApproved>{text}</Markdown>).container.textContent).toBe(text);
});

// The target is written after the words, except for `b.md`, where the words already are the
// target.
it('tells where a link leads in a text that is to be approved', () => {
  const text = '[a.example](https://b.example/x), [guide](docs/a.md) and [b.md](b.md)';
  expect(render(<Markdown isToBeApproved>{text}</Markdown>).container.textContent).toBe(
    'a.example (https://b.example/x), guide (docs/a.md) and b.md',
  );
});

// The page shows an escape in place of the Cyrillic letter, but the click must not pass that
// escape on. Both addresses go through `URL`, so different spellings of the same host compare as
// equal.
it('opens the very address of a link that is to be approved, and spells out its letters', () => {
  const onUrlClick = vi.fn();
  const text = '[Guide](https://\u0430.example/x)';
  const { container } = render(
    <Markdown isToBeApproved onUrlClick={onUrlClick}>
      {text}
    </Markdown>,
  );
  expect(container.textContent).toBe(String.raw`Guide (https://\u0430.example/x)`);
  fireEvent.click(container.querySelector('a')!);
  expect(new URL(onUrlClick.mock.calls[0]![0]).href).toBe(new URL('https://\u0430.example/x').href);
});

// Guards against too much caution: plain addresses and links whose words fit the target have to
// stay four working links, without a fallback to the source.
it('keeps honest links in a text that is to be approved', () => {
  const text = 'See https://a.example/x, www.a.example, [a.example/x](https://a.example/x) and [x/a.ts](src/x/a.ts)';
  const { container } = render(<Markdown isToBeApproved>{text}</Markdown>);
  expect([container.querySelectorAll('a').length, container.querySelector('samp')]).toEqual([4, null]);
});

// Compares the whole text, so that a line break or an indent lost in the `samp` fails the test; in
// Python an indent carries meaning.
it('keeps the lines and indents of a block that is approved as its source', () => {
  const text = '```py title="a.py"\nif ready:\n    go()\n```';
  expect(render(<Markdown isToBeApproved>{text}</Markdown>).container.querySelector('samp')?.textContent).toBe(text);
});
