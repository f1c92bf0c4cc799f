import { engineError } from '@velto/shared/i18n/say';

export interface XmlElement {
  /** Without its prefix, which every program chooses by itself. */
  name: string;
  attributes: string;
  children: XmlNode[];
}
export type XmlNode = XmlElement | string;

/** What takes the place of an element once all within it has been read. */
export type XmlRule = (element: XmlElement) => XmlNode | readonly XmlNode[] | undefined | void;
export type XmlRules = Readonly<Record<string, XmlRule>>;

const DEEPEST = 500;
const ENTITIES: Readonly<Record<string, string>> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" };

const decode = (text: string) =>
  text.includes('&')
    ? text.replace(/&(?:#(\d{1,7})|#x([\da-f]{1,6})|(\w+));/gi, (entity, decimal, hex, name) => {
        if (name) return ENTITIES[name] ?? entity;
        const code = decimal ? Number(decimal) : Number.parseInt(hex, 16);
        return code <= 0x10ffff ? String.fromCodePoint(code) : entity;
      })
    : text;

const localName = (name: string) => name.slice(name.indexOf(':') + 1);

/** By name, with or without a prefix. */
export function attributeOf({ attributes }: XmlElement, name: string): string | undefined {
  for (const [, key = '', value = ''] of attributes.matchAll(/(?:^|\s)([^\s=]+)\s*=\s*("[^"]*"|'[^']*')/g)) {
    if (localName(key) === name) return decode(value.slice(1, -1));
  }
  return undefined;
}

export const valuesOf = ({ attributes }: XmlElement): string[] =>
  Array.from(attributes.matchAll(/=\s*(?:"([^"]*)"|'([^']*)')/g), ([, double, single]) =>
    decode(double ?? single ?? ''),
  );

const TAG = /<(\/?)([^\s/>]+)((?:[^>"']|"[^"]*"|'[^']*')*)>/y;

/**
 * Reads a document from its leaves up, so that no tree of a large one is ever whole in memory and nothing is called once
 * for each level of a deep one. Elements without a rule leave their place to what they hold. Text counts only within
 * `textIn`, since positions and fields stand in elements too.
 */
export function foldXml(xml: string, rules: XmlRules, textIn: ReadonlySet<string> = new Set()): XmlNode[] {
  const root: XmlElement = { name: '', attributes: '', children: [] };
  const open = [root];
  const broken = () => engineError('engine.document.damaged');
  const addText = (text: string) => {
    if (text && textIn.has(open.at(-1)!.name)) open.at(-1)!.children.push(text);
  };
  const close = () => {
    const element = open.pop()!;
    const { children } = open.at(-1)!;
    const rule = Object.hasOwn(rules, element.name) ? rules[element.name] : undefined;
    const result = rule ? rule(element) : element.children.length > 0 ? element.children : element;
    if (Array.isArray(result)) for (const node of result) children.push(node);
    else if (result !== undefined) children.push(result as XmlNode);
  };
  const skipTo = (end: string, from: number) => {
    const at = xml.indexOf(end, from);
    if (at < 0) throw broken();
    return at + end.length;
  };
  for (let at = 0; at < xml.length;) {
    const start = xml.indexOf('<', at);
    addText(decode(xml.slice(at, start < 0 ? undefined : start)));
    if (start < 0) break;
    if (xml.startsWith('<?', start)) at = skipTo('?>', start);
    else if (xml.startsWith('<!--', start)) at = skipTo('-->', start);
    else if (xml.startsWith('<![CDATA[', start)) {
      at = skipTo(']]>', start);
      addText(xml.slice(start + 9, at - 3));
    } else if (xml[start + 1] === '!') {
      // No office program writes one, and what it defines can grow without end.
      throw engineError('engine.document.entities');
    } else {
      TAG.lastIndex = start;
      const [tag, slash, name = '', rest = ''] = TAG.exec(xml) ?? [];
      if (!tag) throw broken();
      at = start + tag.length;
      if (slash) {
        if (open.length === 1) throw broken();
        close();
        continue;
      }
      open.push({ name: localName(name), attributes: rest, children: [] });
      if (open.length > DEEPEST) throw engineError('engine.document.tooDeep');
      if (rest.endsWith('/')) close();
    }
  }
  if (open.length > 1) throw broken();
  return root.children;
}

/** For small parts: all elements that hold no others, and whatever `kept` names with those below it. */
export const readElements = (xml: string, ...kept: string[]): XmlElement[] =>
  foldXml(xml, Object.fromEntries(kept.map((name): [string, XmlRule] => [name, (element) => element]))).filter(
    (node) => typeof node !== 'string',
  );

export const elementsIn = ({ children }: XmlElement, name: string): XmlElement[] =>
  children.filter((node): node is XmlElement => typeof node !== 'string' && node.name === name);
