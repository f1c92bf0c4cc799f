/*
 * Checks how upstream answers are embedded in a frame's document: they must come back unchanged,
 * be cut at whole entries when too large, and stand behind the frame's own policy.
 */
import { expect, it } from 'vitest';
import { dataScript, framed, TRUNCATED_NOTICE } from './artefact-runtime.ts';

/**
 * The page holds JSON inside a JSON string literal, so it takes one parse for the literal and
 * another for the data.
 */
function readBack(html: string) {
  const [, literal = '', isCut] = /JSON\.parse\((".*")\); window\.__dataTruncated = (\w+)/.exec(html) ?? [];
  return [JSON.parse(JSON.parse(literal)), isCut === 'true'];
}

it('hands over any text without letting it end the script', () => {
  const data = [{ id: 'b', prompt: 'p', text: '</script><img onerror=x>\u2028\u2029<!--', json: [1] }];
  const html = dataScript(data);
  expect(readBack(html)).toEqual([data, false]);
  // The two left over open the script tag and its closing tag.
  expect(html.match(/[<\u2028\u2029]/g)).toHaveLength(2);
});

// An entry of 10,000 characters serialises to about 10,034, so 19 stay below 200,000 and the 20th
// passes it. A single entry above the cap leaves an empty list.
it.each([
  [40, 10_000, 19],
  [1, 200_001, 0],
])('cuts %d entries of %d characters to %d whole ones, and says so', (count, length, kept) => {
  const data = Array.from({ length: count }, (_, n) => ({ id: `b${n}`, prompt: 'p', text: 'x'.repeat(length) }));
  const html = dataScript(data);
  expect(readBack(html)).toEqual([data.slice(0, kept), true]);
  expect(html).toContain(TRUNCATED_NOTICE);
});

it('puts its own policy before that of a page', () => {
  const source = '<!DOCTYPE html><HTML lang="en"><meta content="default-src *"><body class="a">Hi</body></html>';
  expect(framed({ kind: 'page', source })).toMatch(
    /default-src 'none'.*<body><meta content="default-src \*">Hi<\/body><\/html>$/s,
  );
});
