/*
 * Checks the text functions behind a message's formulas, file links and diagrams, mostly as tables
 * of an input and its exact result. The cases that must stay unchanged or be refused matter as
 * much as those that are converted, for they mark how far each pattern may reach. The diagram
 * functions that take SVG parse it with a `template`, so these tests need a DOM.
 */
import { describe, expect, it } from 'vitest';
import { toSafeDiagram, toSafeDrawing } from './diagrams/diagram-safety.ts';
import { normaliseInlineMath } from './math/inline-math.ts';
import { linkedFile, linkedLine, looksLikeFilePath, resolveInFolder, toFilePath } from './links.ts';

describe('formulas as models write them', () => {
  // Single dollars become double only around something like a formula; prices, shell variables and
  // code keep theirs. A `$$` pair alone on its line is spread over three lines with its
  // indentation kept, or else it would not stand as a block. A bare percent sign gets a backslash,
  // because TeX would take the rest of the line for a comment.
  it.each([
    ['so $e^{i\\pi} = -1$ holds', 'so $$e^{i\\pi} = -1$$ holds'],
    ['for each word $w$, once', 'for each word $$w$$, once'],
    ['costs $5 and $10', 'costs $5 and $10'],
    ['$HOME and $PATH', '$HOME and $PATH'],
    ['from $5_000 to $6_000', 'from $5_000 to $6_000'],
    ['run `echo $a_b$` now', 'run `echo $a_b$` now'],
    ['```sh\n$x=1$\n```', '```sh\n$x=1$\n```'],
    ['~~~sh\n$x=1$\n~~~', '~~~sh\n$x=1$\n~~~'],
    ['so $$x^2$$', 'so $$x^2$$'],
    ['Thus:\n$$x^2$$\nSee `a`\n  $$y$$', 'Thus:\n$$\nx^2\n$$\nSee `a`\n  $$\n  y\n  $$'],
    ['`a` $$x^2$$', '`a` $$x^2$$'],
    [String.raw`so \( n \) is \(O(n^2)\)`, 'so $$n$$ is $$O(n^2)$$'],
    [String.raw`Thus \[x = \frac12\]`, String.raw`Thus $$x = \frac12$$`],
    [String.raw`\[p = 50% \\% so${'\n'}= 5\%\] $q = 5%$`, String.raw`$$p = 50\% \\\% so = 5\%$$ $$q = 5\%$$`],
    ['1. So:\n   \\[\n   a &= b \\\\[3pt]\n   c\n   \\]', '1. So:\n   $$\n   a &= b \\\\[3pt] c\n   $$'],
  ])('%j', (text, expected) => expect(normaliseInlineMath(text)).toBe(expected));

  // Some 200,000 characters with 200 openings and no end: a pattern that searches on from each
  // opening would take time that grows with the square of the length. The limit is wide, so that
  // only such growth fails and not a busy machine.
  it('leaves brackets full of blanks alone in a moment', () => {
    const text = `\\(${' '.repeat(1000)}`.repeat(200);
    const start = performance.now();
    expect(normaliseInlineMath(text)).toBe(text);
    expect(performance.now() - start).toBeLessThan(5000);
  });

  it.each([
    String.raw`\(see below\) \(注\) \[1\] \[x\] C:\(a)\b\(c\) list\[i+1\] ` + '`\\(a\\)`',
    '- \\[ \\] a = b\n- \\[x\\] c',
    '\\[<i>x</i>, <i>y</i>\\]',
    "**Run**:\n\n    grep '\\(a\\)' b\n\n    echo $a_b$",
  ])('leaves %j', (text) => expect(normaliseInlineMath(text)).toBe(text));
});

describe('names of files in a text', () => {
  // "node src" could be a folder's name, so `node src/app.ts` fits the path pattern and only the
  // pattern for commands turns it down. `app.ts` fails for want of a folder, `and/or` for want of
  // an extension.
  it.each([
    ['src/app.ts', true],
    ['/home/ada/notes.md:12', true],
    ['C:\\work\\a.ts', true],
    ['/home/ada/Übersicht/звіт.md', true],
    ["~/Ada's notes/plan.md:12-40", true],
    ['C:\\Program Files (x86)\\App\\a.txt', true],
    ['app/(shop)/[id]/page.tsx', true],
    ['npm run test', false],
    ['node src/app.ts', false],
    ['./run.sh src/app.ts', false],
    ['src/a.ts, src/b.ts', false],
    ['GET /users/a.json', false],
    ["fetch('/users/a').json", false],
    ["paths['/users/a'].get", false],
    ['%TEMP%\\a.log', false],
    ['and/or', false],
    ['app.ts', false],
  ])('%j: %s', (text, expected) => expect(looksLikeFilePath(text)).toBe(expected));

  // The "#" of "C#" stays because a slash follows it; only a fragment without slash or dot behind
  // it is cut.
  it('leaves out what the file system does not know', () => {
    expect(toFilePath('file:///home/ada/my%20notes.md:12:3')).toBe('/home/ada/my notes.md');
    expect(toFilePath('src/C#/Program.cs#L12')).toBe('src/C#/Program.cs');
  });
});

describe('the file behind a link', () => {
  it.each([
    ['./notes.md', '/work/./notes.md'],
    ['README.md:3', '/work/README.md'],
    ['src/a.ts#L3', '/work/src/a.ts'],
    ['Lecture #3.md', '/work/Lecture #3.md'],
    ['~/a.md', '~/a.md'],
    ['C:/work/a.md', 'C:/work/a.md'],
    ['C:%5CC#%5CMakefile', 'C:\\C#\\Makefile'],
    ['file:///C:/a.md', 'C:/a.md'],
    ['file://C:/a.md', 'C:/a.md'],
    ['file:/a%20b.md', '/a b.md'],
    ['file://host/share/a.md', undefined],
    ['%5C%5Chost%5Ca.md', undefined],
    ['javascript:alert(1)', undefined],
    ['#heading', undefined],
  ])('%j', (target, expected) => {
    const file = linkedFile(target);
    expect(file && resolveInFolder(file, '/work')).toBe(expected);
  });
});

// The number has to end the target: in `v1:2/a.ts` a path follows it, so nothing matches and NaN
// turns into undefined.
it.each([
  ['a.ts:12', 12],
  ['C:/a.ts:12:3', 12],
  ['a.ts:12-40', 12],
  ['a.ts#L12-L40', 12],
  ['v1:2/a.ts', undefined],
])('the line that %j names', (target, line) => expect(linkedLine(target)).toBe(line));

describe('what is drawn of a diagram', () => {
  // Taking `%%{a}%%` out of the third source joins the percent signs around it into a new
  // `%%{init`, hence the second look for settings after the removal. The fourth hides a second
  // front matter behind the first in the same way. `\75` is the letter "u" as CSS writes it.
  it.each([
    ['graph LR\nA[/parse_url(x)\\] --> B', 'graph LR\nA[/parse_url(x)\\] --> B'],
    ['---\ntitle: Plan\nconfig:\n  htmlLabels: true\n---\npie', '---\ntitle: "Plan"\n---\npie'],
    ['%%%{a}%%%{init: {"htmlLabels": true}}%%\npie', undefined],
    ['---\na: 1\n---\n---\nconfig: {}\n---\npie', undefined],
    ['graph LR\nstyle A fill:u\\rl(https://a.example)', undefined],
    ['graph LR\nstyle A fill:\\75rl(https://a.example)', undefined],
  ])('%j', (source, expected) => expect(toSafeDiagram(source)).toBe(expected));

  it('keeps the look, and neither links nor what is slow to draw', () => {
    // The same style goes into a sheet and an attribute, since each is cleaned on its own path.
    // Four effects go and their semicolons stay, which makes `fill:blue;;;;`. The words "filter:
    // all" are plain text and must survive.
    const rule = (style: string) => `<style>.x rect{${style}}.y{fill:red}</style><rect style="${style}"></rect>`;
    const slow = 'filter/**/: blur(99px) !important;-webkit-mask-image:none;mix-blend-mode:difference;will-change:top';
    const drawn = toSafeDrawing(`<p><a href="https://a.example">${rule(`fill:blue;${slow}`)}filter: all</a></p>`);
    expect(drawn).toBe(`<p><a>${rule('fill:blue;;;;')}filter: all</a></p>`);
    expect(toSafeDrawing('<p style="f\\ilter:blur(99px)"></p>')).toBe('<p style=""></p>');
  });

  // In the first case the removal of the comment itself completes "url", so the check must follow
  // the cleaning. `&#92;` is a backslash once parsed. The "srcset" begins with data, but the space
  // after it rules it out as a single data address.
  it.each([
    '<rect style="cursor:u/**/rl(https://a.example)"></rect>',
    '<rect style="cursor:u&#92;rl(https://a.example)"></rect>',
    '<svg><image xlink:href="https://a.example"></image></svg>',
    '<img srcset="data:, 1x, https://a.example 2x">',
    '<table background="https://a.example"></table>',
    '<video poster="https://a.example"></video>',
    '<style>rect{cursor:u\\rl(https://a.example)}</style>',
  ])('nothing of %j, which would load', (svg) => expect(toSafeDrawing(svg)).toBeUndefined());
});
