/*
 * Checks stripping and searching together, as a table of Markdown, query and expected count. The
 * single "ts" comes from "lists", because the language after a fence isn't shown.
 */
import { expect, test } from 'vitest';
import { findOccurrences, stripMarkup } from './matches.ts';

test.each([
  ['a **bold** word', 'a bold word', 1],
  ['[docs](https://docs.example)', 'docs', 1],
  ['```ts\nconst lists = a ** b;\n```', 'ts', 1],
  ['`a ** b` and snake_case_name', 'a ** b and snake_case_name', 1],
  ['```mermaid\ngraph TD\n```', 'graph', 0],
  ['```diff\n-old\n+new\n```\nnew', 'new', 1],
  ['## Title\n- item', '#', 0],
  ['aaa', 'AA', 1],
  ['f(x) costs $5', '(x) costs $', 1],
])('%j shows %j %i times', (markdown, query, count) => {
  expect(findOccurrences(stripMarkup(markdown), query)).toHaveLength(count);
});
