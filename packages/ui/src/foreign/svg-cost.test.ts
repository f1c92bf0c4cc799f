/*
 * Holds three judgements about a drawing against small samples: how many shapes it comes to,
 * whether it stays the same, and whether it is plain enough to need no trial. Two helpers build
 * the drawings whose cost lies in references and blurs, not in length.
 */
import { expect, it } from 'vitest';
import { countShapes, isPlainSvg, isStill } from './svg-cost.ts';

/**
 * Each group refers ten times to the one below it. With `use`, a0 counts 1, a1 counts 1 + 10 × (1
 * + 1) = 21 and a2 counts 221; the sixth level is past two million.
 */
const repeated = (levels: number, repeat: (id: string) => string) => {
  const groups = Array.from(
    { length: levels },
    (_, level) => `<g id="a${level + 1}">${repeat(`#a${level}`).repeat(10)}</g>`,
  );
  return `<svg xmlns="http://www.w3.org/2000/svg"><defs><path id="a0"/>${groups.join('')}</defs><use href="#a${levels}"/></svg>`;
};

/**
 * A shape that refers to the filter counts 1 for itself and 1002 for the filter with its blur, so
 * ten stay near 11,000 and 300 pass 300,000.
 */
const blurred = (shapes: number, shape: string, style = '') =>
  `<svg xmlns="http://www.w3.org/2000/svg"><style>${style}</style><filter id="f"><feGaussianBlur/></filter>${shape.repeat(shapes)}</svg>`;

it.each([
  ['a plain picture', '<svg><path d="M0 0"/><path fill="url(#a)"/></svg>', true],
  ['a hundred thousand shapes', `<svg>${'<path/>'.repeat(100_000)}</svg>`, false],
  ['paper with a grain', '<svg><filter><feTurbulence numOctaves="3"/></filter></svg>', true],
  ['noise upon noise', '<svg><filter><feTurbulence numOctaves="9000"/></filter></svg>', false],
  ['a few shadows', blurred(10, '<g filter="url(#f)"/>'), true],
  ['hundreds of shadows', blurred(300, '<g filter="url(#f)"/>'), false],
  ['a style with a shadow', blurred(300, '<g/>', '.a{filter:url(#f)}'), true],
  ['a style with a shadow for hundreds', blurred(300, '<g class="a"/>', '@media all{.a{filter:url(#f)}}'), false],
  ['hundreds of blurs', blurred(300, '<g style="filter:blur(9px)"/>'), false],
  ['a group of groups', repeated(2, (id) => `<use href="${id}"/>`), true],
  ['groups that multiply', repeated(6, (id) => `<use xlink:href="${id}"/>`), false],
  ['fillings that multiply', repeated(6, (id) => `<path fill="url('${id}')"/>`), false],
  ['a group within itself', '<svg><g id="a"><use href="#a"/></g></svg>', true],
  ['names of an editor', '<!DOCTYPE svg [<!ENTITY ns "http://ns.example/">]><svg/>', true],
  ['entities that multiply', '<!DOCTYPE svg [<!ENTITY a "<path/>"><!ENTITY b "&a;&a;">]><svg>&b;</svg>', false],
])('knows whether %s has few shapes', (_, svg, hasFew) => {
  // This limit is the test's own, far below the one in `drawApart`. Infinity, the answer for
  // multiplying entities and endless noise, is above it too.
  expect(countShapes(svg) <= 30_000).toBe(hasFew);
});

// The text is searched without being parsed, so a prefix such as "s:" and an "@" written as a
// number have to be caught as they stand.
it.each([
  [
    'a plain picture',
    '<?xml version="1.0" encoding="UTF-8"?><svg><style>.a{fill:red}</style><path class="a"/></svg>',
    true,
  ],
  ['a moving shape', '<svg><path><animateTransform attributeName="transform"/></path></svg>', false],
  ['a shape that is changed under another name', '<s:svg><s:path><s:set attributeName="d"/></s:path></s:svg>', false],
  ['a style for later', '<svg><style>@keyframes a{}</style></svg>', false],
  ['a style that is spelled by numbers', '<svg><style>&#64;media (width > 9px){}</style></svg>', false],
  ['a drawing inside', '<svg><image href="data:image/svg+xml;base64,AAAA"/></svg>', false],
])('knows whether %s stays as it is', (_, svg, isSame) => {
  expect(isStill(svg)).toBe(isSame);
});

/**
 * Left open, so that a case can add attributes before it closes the tag.
 */
const LINE = '<path d="M3 6h18M12 1v22" stroke="currentColor" stroke-width="1.5"';

// Dashes of "6 5" are taken out before the search, while ".002" stays and is found by its name. A
// thousand lines fail by length alone: 68,000 characters where 6000 are allowed.
it.each([
  ['an ordinary icon', `<svg viewBox="0 0 24 24" fill="none">${LINE}/><circle cx="12.5" r=".5"/></svg>`, true],
  ['a dashed circle', '<svg><circle cx="12" r="9" stroke-dasharray="6 5"/></svg>', true],
  ['millions of dashes', `<svg>${LINE} stroke-dasharray=".002"/></svg>`, false],
  ['shapes larger than a browser can take', '<svg><circle r="1e9" stroke="red"/></svg>', false],
  ['a few shapes in a tiny view', '<svg viewBox="0 0 .00001 .00001"><path d="M0 0C1 9 9 1 5 5"/></svg>', false],
  ['thousands of lines', `<svg>${`${LINE}/>`.repeat(1000)}</svg>`, false],
])('draws %s without a trial: %#', (_, svg, isPlain) => {
  expect(isPlainSvg(svg)).toBe(isPlain);
});
