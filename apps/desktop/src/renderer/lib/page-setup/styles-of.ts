import { colorStyle } from '../theme/paint-document.ts';

/** What is no part of an element, and what the next start may find changed: it can come at night. */
const LEFT_OUT = /::[\w-]+(\([^)]*\))?|\.(dark|light)(?![\w-])/g;

/** The rules that draw these elements and what is in them, for a page whose style sheet is still being read. */
export function stylesOf(...elements: Element[]): string {
  const around = [document.documentElement, document.body, ...elements];
  const isUsed = (selector: string) => {
    const parts = selector.replace(LEFT_OUT, '').trim() || '*';
    try {
      return (
        around.some((element) => element.matches(parts)) || elements.some((element) => element.querySelector(parts))
      );
    } catch {
      // What is left of a selector may be none.
      return true;
    }
  };
  const pick = (rules: CSSRuleList): string => [...rules].map(textOf).join('');
  const textOf = (rule: CSSRule): string => {
    if (rule instanceof CSSStyleRule) return isUsed(rule.selectorText) ? rule.cssText : '';
    if (!(rule instanceof CSSGroupingRule)) return rule instanceof CSSKeyframesRule ? '' : rule.cssText;
    const inner = pick(rule.cssRules);
    return inner && `${rule.cssText.slice(0, rule.cssText.indexOf('{'))}{${inner}}`;
  };
  // The page paints the colours of the theme by itself.
  const sheets = [...document.styleSheets].filter(({ disabled, ownerNode }) => !disabled && ownerNode !== colorStyle());
  return sheets.map(({ cssRules }) => pick(cssRules)).join('');
}
