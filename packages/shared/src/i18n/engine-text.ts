import { ENGLISH } from './english.ts';
import { i18n } from './instance.ts';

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
  return {
    keys: new Map(texts.filter((entry) => !isPattern(entry)).map(([key, text]) => [text, key])),
    // The one that leaves the least to its values says the most.
    patterns: texts
      .filter(isPattern)
      .toSorted(([, a], [, b]) => b.length - a.length)
      .map(toPattern),
  };
}

/** Of these the English wording is for logs and programs: it names channels, sockets, milliseconds and codes. */
const PLAIN_KEYS: Record<string, string> = {
  'engine.messaging.refused': 'engine.messaging.invalidCredentials',
  'engine.messaging.refusedBySlack': 'engine.messaging.invalidCredentials',
  'engine.messaging.slackRefusedTest': 'engine.messaging.slackRefused',
  'engine.messaging.telegramRefused': 'engine.messaging.tokenRevoked',
  'engine.server.connectionClosed': 'transport.disconnected',
  'engine.server.connectionTimeout': 'transport.noAnswer',
  'engine.server.lostEarly': 'toast.serverUnreachable',
  'engine.server.notConnected': 'toast.serverUnreachable',
  'engine.server.otherVersion': 'transport.protocolMismatch',
  'engine.server.requestTimeout': 'transport.noAnswer',
  'engine.server.socketError': 'transport.unreachableFor',
  'engine.server.unreachable': 'toast.serverUnreachable',
  'engine.server.waitTimeout': 'transport.noAnswer',
  'engine.signIn.declined': 'engine.signIn.cancelled',
  'engine.signIn.otherClient': 'engine.signIn.expired',
  'engine.signIn.unknownFlow': 'engine.signIn.expired',
  'engine.source.fetchFailed': 'toast.serverUnreachable',
  'engine.source.needsSignIn': 'sourceStatus.needsAuthDesc',
  'engine.source.untested': 'sourceStatus.untestedDesc',
};

/** What Node says of a file, as in "ENOENT: no such file or directory, open '/x'", and what was tried with it. */
const SYSTEM_ERROR = /^(?:Failed to [\w ]+: )?(?<code>E[A-Z]+): [^,]+, \w+(?: '(?<path>[^]+)')?$/;
const SYSTEM_TEXTS: Record<string, string> = {
  EACCES: 'systemError.denied',
  ENOENT: 'systemError.missing',
  ENOSPC: 'systemError.full',
  EPERM: 'systemError.denied',
  EROFS: 'systemError.readOnly',
};

/** Of a link or a file. Whoever shows the reason has said that it did not open. */
const NOT_OPENED =
  /^Failed to (?:open URL|open file|show in folder): (?:URL blocked\. |Cannot open URL on client: \w+: )?(?<reason>[^]+)$/;

/** What is wrong with values, as in '"topic" is required; "n": expected a number, got "x"'. */
const BETWEEN_PROBLEMS = /; (?=")/;
/** The steps of a run that failed, as in "read (timed out after 5s); answer (verdict FAIL)". */
const STEP_FAILURE = /(?<=^|; )(?<step>[\w-]+) \((?<reason>[^]*?)\)(?=$|; [\w-]+ \()/g;

function translateSystemError(text: string): string | undefined {
  const { code = '', path } = SYSTEM_ERROR.exec(text)?.groups ?? {};
  const key = SYSTEM_TEXTS[code];
  return key && [i18n.t(key), path].filter(Boolean).join(': ');
}

/**
 * What the engines say is English, since files keep it and other programs read it; whoever shows it to the user
 * translates it here. It is found by its wording and not by an error's code: one code stands for many texts, notices
 * have none, and so conversations that were stored long ago are translated as well. Any other text stays as it is.
 */
export function translateEngineText(text: string): string {
  if (!text || text.length > MAX_LENGTH || !i18n.isInitialized) return text;
  const { reason } = NOT_OPENED.exec(text)?.groups ?? {};
  if (reason) return translateEngineText(reason);
  const problems = text.startsWith('"') ? text.split(BETWEEN_PROBLEMS) : [];
  if (problems.length > 1) return problems.map(translateEngineText).join('; ');
  known ??= readTable();
  const key = known.keys.get(text);
  if (key) return i18n.t(PLAIN_KEYS[key] ?? key);
  for (const { key: found, expression } of known.patterns) {
    const values = expression.exec(text)?.groups;
    // A value is often a reason that an engine gave itself.
    if (values)
      return i18n.t(PLAIN_KEYS[found] ?? found, Object.fromEntries(Object.entries(values).map(translateValue)));
  }
  // An error that is kept as one text has its title in front.
  const [, title = '', message = ''] = /^([^:]+): ([^]+)$/.exec(text) ?? [];
  const titleKey = known.keys.get(title);
  if (titleKey) return `${i18n.t(titleKey)}: ${translateEngineText(message)}`;
  return translateSystemError(text) ?? text;
}

const translateStepFailures = (steps: string): string =>
  steps.replace(STEP_FAILURE, (_, step: string, reason: string) => `${step} (${translateEngineText(reason)})`);

/** Some of the joined texts have a semicolon of their own, so each ends where it is known. */
function translateProblems(problems: string): string {
  const parts = problems.split('; ');
  for (const index of parts.keys()) {
    const first = parts.slice(0, index + 1).join('; ');
    const translated = translateEngineText(first);
    if (translated === first) continue;
    const others = parts.slice(index + 1).join('; ');
    return others ? `${translated}; ${translateProblems(others)}` : translated;
  }
  return problems;
}

const LISTS: Record<string, (text: string) => string> = { steps: translateStepFailures, problems: translateProblems };

const translateValue = ([name, value]: [string, string]): [string, string] => [
  name,
  (LISTS[name] ?? translateEngineText)(value),
];

/** The reason of a failed call, for the user. */
export function describeFailure(failure: unknown): string | undefined {
  const text = failure instanceof Error ? failure.message : failure;
  return typeof text === 'string' && text.trim() ? translateEngineText(text) : undefined;
}
