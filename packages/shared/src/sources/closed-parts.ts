import { existsSync } from 'node:fs';
import { isRecord } from '../utils/is-record.ts';
import { isFlag, isLaunching, isOpenName, isOpenValue, isProgram, isSecretName, isWordy } from './open-words.ts';

/** A piece of a command line or an address that may be a key, as nothing tells that it is none. */
export interface ClosedPart {
  text: string;
  /** Of the option, variable or parameter that it follows. */
  name: string;
}

const TEMPLATE = /^\$(?:\w+|\{\w+\})$/;
const FILE_PATH = /^(?:[.~]{0,2}[/\\]|[a-z]:[/\\])|^[\w./-]+\.(?:[cm]?[jt]s|py|jar|json|ya?ml|toml|db|sqlite|sh|exe)$/i;

const isFile = (text: string): boolean =>
  /^[a-z]:\\/i.test(text) || (FILE_PATH.test(text) && (text.split(/[/\\]/).every(isWordy) || existsSync(text)));

const closed = (text: string, name = ''): ClosedPart[] => (text ? [{ text, name }] : []);

export function closedInAddress(address: string): ClosedPart[] {
  const rest = address.slice(address.indexOf('://') + 3);
  // A key or password with a slash in it ends the host for who reads by the rules, and leaves no sound one.
  const { host = '', username, password: pass } = URL.parse(address) ?? {};
  const isSound = username === '' && pass === '' && (host.includes('.') || !rest.includes('@'));
  const end = isSound ? -1 : rest.lastIndexOf('@');
  const [user = '', ...password] = rest.slice(0, Math.max(end, 0)).split(':');
  const [, path = '', query = '', fragment = ''] = /^[^/?#]*([^?#]*)\??([^#]*)#?(.*)$/s.exec(rest.slice(end + 1)) ?? [];
  return [
    ...(isWordy(user) && password.length > 0 ? [] : closed(user)),
    ...closed(password.join(':')),
    ...path.split('/').flatMap((part) => (isWordy(part.replace(/^@/, '')) ? [] : closed(part))),
    ...query.split('&').flatMap(inAssignment),
    ...closed(fragment),
  ];
}

function inAssignment(text: string): ClosedPart[] {
  const [, name = '', value = text] = /^-{0,2}([\w.-]+)=(.*)$/s.exec(text) ?? [];
  return value || isWordy(name) ? closedInValue(name, value) : closed(name);
}

function inJson(name: string, text: string): ClosedPart[] {
  const walk = (value: unknown, field: string): ClosedPart[] => {
    if (isRecord(value)) return Object.entries(value).flatMap(([key, part]) => walk(part, key));
    if (Array.isArray(value)) return value.flatMap((part) => walk(part, field));
    return value === null ? [] : closedInValue(field, String(value));
  };
  try {
    return walk(JSON.parse(text), name);
  } catch {
    return closed(text, name);
  }
}

/** "Authorization: Bearer x" */
function inHeader(text: string): ClosedPart[] {
  const [, name = '', value = text] = /^([\w-]+): *(.*)$/s.exec(text) ?? [];
  return closedInValue(name, value.replace(/^(?:Bearer|Basic|Token) /i, ''));
}

/** What a name stands before. */
export function closedInValue(name: string, value: string): ClosedPart[] {
  if (TEMPLATE.test(value)) return [];
  if (/^\s*[[{]/.test(value)) return inJson(name, value);
  if (/(?:^|-)(?:header|H)$/.test(name)) return inHeader(value);
  if (/^(?:e|env)$/i.test(name)) return /^[A-Z_]+$/.test(value) ? [] : inAssignment(value);
  if (value.includes('://') && !/[\s;]/.test(value)) return closedInAddress(value);
  // "-u ada:secret"
  if (/^u(?:ser(?:name)?)?$/i.test(name)) return closed(value.split(':').slice(1).join(':'), name);
  // A whole command
  if (name === 'c' && /\s/.test(value)) return inText(value, true);
  const isOpen = isOpenName(name);
  if (!isOpen && isSecretName(name)) return closed(value, name);
  if (isOpenValue(value) || isFile(value)) return [];
  if (!isOpen) return closed(value, name);
  if (/^\/.*\?/.test(value)) return closedInAddress(`https://host${value}`);
  return /[\s;=&{}"'@]/.test(value) ? inText(value, false) : [];
}

/** What no name stands before. */
function inText(text: string, mayBeProgram: boolean): ClosedPart[] {
  const settings = text.split(/[;,](?=\s*(?:[\w ]+=|$))/);
  if (settings.length > 1) return settings.flatMap((part) => inText(part.trim(), false));
  if (/^\s*[[{]/.test(text)) return inJson('', text);
  if (/\s/.test(text)) {
    const line = text.match(/(?:"(?:\\.|[^"\\])*"|'[^']*'|[^\s"'])+/g) ?? [text];
    return closedParts(line.map((word) => word.replace(/^(["'])(.*)\1$/s, '$2'))).flat();
  }
  if (text.includes('://') && !/^[\w-]+=/.test(text)) return closedInAddress(text);
  if (/^[\w.-]+=[^=]/.test(text)) return inAssignment(text);
  // "ada:secret@tcp(db:3306)/shop"
  const [, secret] = /^[^:@/]+:(.+)@/s.exec(text) ?? [];
  if (secret) return closed(secret);
  const isOpen = isOpenValue(text) || isLaunching(text) || (mayBeProgram && isProgram(text));
  return isOpen || isFile(text) ? [] : closed(text);
}

/** Of text that people read: only what can be no word of it. */
const KEY_IN_PROSE = /(?<![\w-])(?=[\w+/=-]*\d)(?=[\w+/=-]*[a-z])[\w+/=-]{8,}/gi;
const NAMED_IN_PROSE = /([\w-]+)["']?\s*[:=]\s*["']?(?!\w+:\/\/)([^\s"',;]+)/g;
export function closedInProse(text: string): ClosedPart[] {
  const addresses = (text.match(/[\w+.-]+:\/\/[^\s"'<>]+/g) ?? []).flatMap(closedInAddress);
  const named = [...text.matchAll(NAMED_IN_PROSE)].filter(([, name]) => isSecretName(name!));
  const keys = (text.match(KEY_IN_PROSE) ?? []).filter((key) => !isWordy(key) && !/^\d{4}-\d\d/.test(key));
  return [
    ...addresses,
    ...named.flatMap(([, name, value]) => closed(value!, name)),
    ...keys.flatMap((key) => closed(key)),
  ];
}

/** "--port", "-p", "-classpath", but not "-psecret". */
const isOption = (word: string): boolean =>
  isFlag(word) || /^(?:--[a-z][\w.-]*|-[a-z])$/i.test(word) || (/^-[a-z]+$/i.test(word) && isOpenName(word));

/**
 * For each word of a command line, what must not leave. Keys have no form of their own, so this goes by what is known to
 * be none: the program and its options, values whose names say what they are, numbers, files, and spoken words in
 * addresses.
 */
export function closedParts(line: readonly string[], hasProgram = false): ClosedPart[][] {
  let name = '';
  let mayBeProgram = !hasProgram;
  const inWord = (word: string): ClosedPart[] => {
    const option = name;
    name = '';
    if (/^-(?:-[a-z][\w.-]*|[a-z])=/i.test(word)) return inAssignment(word);
    if (isOption(word)) {
      if (!isFlag(word)) name = word.replace(/^--?/, '');
      return [];
    }
    if (/^-[a-z]/i.test(word)) return closed(word.slice(2), word[1]);
    if (option) return closedInValue(option, word);
    const parts = inText(word, mayBeProgram);
    mayBeProgram &&= isLaunching(word);
    return parts;
  };
  return line.map((word) => {
    const parts = inWord(word);
    // What stands there in another spelling, such as with escaped quotes, can't be cut out.
    return parts.every(({ text }) => word.includes(text)) ? parts : closed(word);
  });
}
