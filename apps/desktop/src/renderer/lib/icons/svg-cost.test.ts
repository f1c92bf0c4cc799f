/*
 * Compares the verdict on whether an icon is drawn quickly with the expected one, for pictures
 * given as strings. Helpers build those whose cost comes from repetition rather than from the
 * length of their text.
 */
import { expect, it } from 'vitest';
import { isQuickIcon } from './svg-cost.ts';

/**
 * Each group refers ten times to the one before it, so the last `use` leads to `a0` ten to the
 * power of `levels` times: 100 for two levels, a million for six, though each level adds just ten
 * references to the text.
 */
const repeated = (levels: number, repeat: (id: string) => string) => {
  const groups = Array.from(
    { length: levels },
    (_, level) => `<g id="a${level + 1}">${repeat(`#a${level}`).repeat(10)}</g>`,
  );
  return `<svg xmlns="http://www.w3.org/2000/svg"><defs><path id="a0"/>${groups.join('')}</defs><use href="#a${levels}"/></svg>`;
};

/**
 * The filter stands there once; what varies is how many shapes ask for it.
 */
const blurred = (shapes: number, shape: string, style = '') =>
  `<svg xmlns="http://www.w3.org/2000/svg"><style>${style}</style><filter id="f"><feGaussianBlur/></filter>${shape.repeat(shapes)}</svg>`;

// Of the two rows with a shadow in a style sheet, the first has no shape of class `a`, so its rule
// applies to nothing.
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
])('knows whether %s is drawn quickly', (_, svg, isQuick) => {
  expect(isQuickIcon(svg)).toBe(isQuick);
});
