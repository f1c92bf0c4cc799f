/*
 * Pins down how templates render, above all where lookups fall through to outer contexts, tags are
 * malformed or names belong to the prototype. Each row gives a template, its data and the exact
 * text expected.
 */
import { expect, it } from 'vitest';
import { renderMustache } from './mustache.ts';

it.each([
  ['{{a}} {{{ a }}}', { a: `<&"'>` }, `&lt;&amp;&quot;&#39;&gt; <&"'>`],
  ['{{#list}}[{{.}}]{{/list}} {{list.1}} {{list.length}} {{list}}', { list: ['x', 'y'] }, '[x][y] y 2 x,y'],
  ['{{#on}}{{name}}{{/on}}{{^zero}}0{{/zero}}{{^none}}-{{/none}}', { on: true, name: 'n', zero: 0, none: [] }, 'n0-'],
  ['{{#a}}({{#a}}{{v}}{{/a}}){{/a}}.', { a: { a: { v: 1 } } }, '(1).'],
  [
    '{{#inner}}{{user.name}}|{{v}}{{/inner}}',
    { user: { name: 'outer' }, v: 1, inner: { user: {}, v: null } },
    'outer|',
  ],
  ['{{#open}}body{{/ open }}{{! note }}{{> part}}', {}, 'body'],
  ['a {{{ b {{ c', {}, 'a {{{ b {{ c'],
  ['{{constructor}}{{text.length}}{{a}}', { text: 'abc', a: '{{text}}' }, '{{text}}'],
])('renders %s', (template, data, expected) => {
  expect(renderMustache(template, data)).toBe(expected);
});

// Nine levels of 20 items would mean 20 to the 9th bodies. Even an empty body takes one from the
// room, so the limit ends this although nothing is printed.
it('gives up a tree whose leaves lack a list', () => {
  const template = '{{#list}}'.repeat(9) + '{{/list}}'.repeat(9);
  expect(() => renderMustache(template, { list: Array(20).fill({}) })).toThrow('an empty list');
});
