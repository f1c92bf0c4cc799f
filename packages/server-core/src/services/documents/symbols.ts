import { textOfField } from './fields.ts';
import { textsOf, toAside } from './blocks.ts';
import { attributeOf, type XmlElement, type XmlRules } from './xml.ts';

/** Letters of the fonts that Word has for signs, by their places in them. */
const SYMBOL = {
  A: 'ΑΒΧΔΕΦΓΗΙϑΚΛΜΝΟΠΘΡΣΤΥςΩΞΨΖ',
  a: 'αβχδεφγηιϕκλμνοπθρστυϖωξψζ',
  '\u00A3': '≤',
  '\u00A5': '∞',
  '\u00B0': '°±″≥×∝∂•÷≠≡≈…',
  '\u00D6': '√⋅¬∧∨',
  '\u00E5': '∑',
};
const WINGDINGS = { o: '☐', '\u00A7': '▪', '\u00A8': '☐', '\u00E0': '→', '\u00FB': '✗✓☒☑' };

function readSign(element: XmlElement): string {
  const place = Number.parseInt(attributeOf(element, 'char') ?? '', 16) & 0xff;
  const font = attributeOf(element, 'font') === 'Symbol' ? SYMBOL : WINGDINGS;
  const signs = Object.entries(font).map(([first, letters]) => letters[place - first.charCodeAt(0)]);
  return signs.find(Boolean) ?? '';
}

const isOn = (element: XmlElement) => !/^(?:0|false|off)$/.test(attributeOf(element, 'val') ?? '');
const isElement = (node: unknown): node is XmlElement => typeof node === 'object';

/** What is neither letters nor a place for them, but is read all the same. */
export const SIGN_RULES: XmlRules = {
  sym: readSign,
  ptab: () => '\t',
  textpath: (element) => toAside([`\n${attributeOf(element, 'string') ?? ''}\n`]),
  // An address that older programs keep beside the words of a link.
  instrText: (element) => {
    const code = textsOf(element);
    const address = /HYPERLINK\s+"([^"]+)"/.exec(code)?.[1];
    return address ? `<${address}> ` : textOfField(code);
  },
  // The reading of a Japanese or Chinese word stands above it.
  rt: (element) => ({ ...element, children: [textsOf(element)] }),
  ruby: (element) => {
    const reading = element.children.filter(isElement).map(textsOf).join('');
    return `${textsOf(element)}${reading && `(${reading})`}`;
  },
  // Fields of a form.
  checkBox: ({ children }) =>
    children.some((node) => isElement(node) && node.name === 'checked' && isOn(node)) ? '☒' : '☐',
  ddList: ({ children }) => {
    const chosen = children.filter(isElement).find(({ name }) => name === 'result');
    const entries = children.filter(isElement).filter(({ name }) => name === 'listEntry');
    const entry = entries[Number(chosen && attributeOf(chosen, 'val')) || 0];
    return entry && attributeOf(entry, 'val');
  },
  // Text that nobody sees in the document is none of its words, and may be meant to mislead a model.
  rPr: ({ children }) => children.filter((node) => isElement(node) && node.name === 'vanish' && isOn(node)),
  r: ({ children }) => (children.some((node) => isElement(node) && node.name === 'vanish') ? undefined : children),
  // Of formulas.
  num: ({ children }) => [...children, '/'],
  sub: ({ children }) => ['_', ...children],
  sup: ({ children }) => ['^', ...children],
  rad: ({ children }) => ['√', ...children],
};
