import { ENGLISH } from './english.ts';
import { i18n } from './instance.ts';
import { plainKeyOf } from './plain-keys.ts';
import { translateSystemError } from './system-error.ts';

const PREFIX = 'engine.';
/** Longer texts are what a model, a program or a provider said. */
const MAX_LENGTH = 1000;

interface Pattern {
  key: string;
  expression: RegExp;
}

const escape = (text: string): string => text.replace(/[$()*+.?[\\\]^{|}]/g, '\\$&');

function toPattern([key, text]: [string, string]): Pattern {
  const parts = text.split(/\{\{(\w+)\}\}/).map((part, index) => (index % 2 ? `(?<${part}>[^]*?)` : escape(part)));
  return { key, expression: new RegExp(`^${parts.join('')}$`) };
}

let known: { keys: Map<string, string>; patterns: Pattern[] } | undefined;

function readTable(): NonNullable<typeof known> {
  const texts = Object.entries(ENGLISH).filter(([key]) => key.startsWith(PREFIX));
  const isPattern = ([, text]: [string, string]) => text.includes('{{');
  // What has no words of its own would be found everywhere.
  const hasWords = ([, text]: [string, string]) => /[a-z]/i.test(text.replaceAll(/\{\{\w+\}\}/g, ''));
  return {
    keys: new Map(texts.filter((entry) => !isPattern(entry)).map(([key, text]) => [text, key])),
    // The one that leaves the least to its values says the most.
    patterns: texts
      .filter((entry) => isPattern(entry) && hasWords(entry))
      .toSorted(([, a], [, b]) => b.length - a.length)
      .map(toPattern),
  };
}

/** Of a link or a file. Whoever shows the reason has said that it did not open. */
const NOT_OPENED =
  /^Failed to (?:open URL|open file|show in folder): (?:URL blocked\. |Cannot open URL on client: \w+: )?(?<reason>[^]+)$/;

/** What is wrong with values, as in '"topic" is required; "n": expected a number, got "x"'. */
const BETWEEN_PROBLEMS = /; (?=")/;
/** The steps of a run that failed, as in "read (timed out after 5s); answer (verdict FAIL)". */
const STEP_FAILURE = /(?<=^|; )(?<step>[\w-]+) \((?<reason>[^]*?)\)(?=$|; [\w-]+ \()/g;

/**
 * Files and servers of earlier versions hold only the English words of what an engine said, so its key is found by
 * them. Any other text stays as it is.
 */
export function translateStoredText(text: string): string {
  if (!text || text.length > MAX_LENGTH || !i18n.isInitialized) return text;
  const { reason } = NOT_OPENED.exec(text)?.groups ?? {};
  if (reason) return translateStoredText(reason);
  const problems = text.startsWith('"') ? text.split(BETWEEN_PROBLEMS) : [];
  if (problems.length > 1) return problems.map(translateStoredText).join('; ');
  known ??= readTable();
  const key = known.keys.get(text);
  if (key) return i18n.t(plainKeyOf(key));
  for (const { key: found, expression } of known.patterns) {
    const values = expression.exec(text)?.groups;
    // A value is often a reason that an engine gave itself.
    if (values) return i18n.t(plainKeyOf(found), Object.fromEntries(Object.entries(values).map(translateValue)));
  }
  // An error that is kept as one text has its title in front.
  const [, title = '', message = ''] = /^([^:]+): ([^]+)$/.exec(text) ?? [];
  const titleKey = known.keys.get(title);
  if (titleKey) return `${i18n.t(titleKey)}: ${translateStoredText(message)}`;
  return translateSystemError(text) ?? text;
}

const translateStepFailures = (steps: string): string =>
  steps.replace(STEP_FAILURE, (_, step: string, reason: string) => `${step} (${translateStoredText(reason)})`);

/** Some of the joined texts have a semicolon of their own, so each ends where it is known. */
function translateProblems(problems: string): string {
  const parts = problems.split('; ');
  for (const index of parts.keys()) {
    const first = parts.slice(0, index + 1).join('; ');
    const translated = translateStoredText(first);
    if (translated === first) continue;
    const others = parts.slice(index + 1).join('; ');
    return others ? `${translated}; ${translateProblems(others)}` : translated;
  }
  return problems;
}

const LISTS: Record<string, (text: string) => string> = {
  steps: translateStepFailures,
  problems: translateProblems,
  names: translateProblems,
};

const translateValue = ([name, value]: [string, string]): [string, string] => [
  name,
  (LISTS[name] ?? translateStoredText)(value),
];
