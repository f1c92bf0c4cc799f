import { attempt } from '@velto/core/attempt';

const either = (words: string) => `(?:${words.trim().split(/\s+/).join('|')})`;

/** Each says by itself that something is done. */
const ACTS = either(String.raw`
  activate add(?!\sons?\b) alter append apply approve assign ban buy cancel chmod chown clear close confirm create decrement del
  delete destroy disable discard dismiss drop enable erase evict exec execute expunge flush generate increment insert
  install join kick kill leave mark migrate mkdir modify move mv notify nuke overwrite pay populate promote prune publish
  purge put reboot rebuild reindex remove rename reorder replace restore restrict revert revoke rm rmdir rotate save send
  set shred shutdown stop submit subscribe terminate toggle truncate turn unlink unlock upsert wipe withdraw write`);
/** These are things, too: "get_refresh_token", "/startPageToken". */
const ACTS_OR_THINGS = either(String.raw`
  accept attach clone decline deploy detach duplicate edit follow forward invite like logout pause pin play refresh register
  reject reload reply resize retry rollback share start(?!\spage) transfer trigger update upload vote`);
/** And these even where they stand alone: of "/comments/5/post" a post is read. */
const THINGS = either(String.raw`archive comment copy import merge(?!\srequest) patch pop post push run sync`);
/** What only a service that names its calls can mean by them: "market.order". */
const METHODS = either(String.raw`
  answer call complete convert end me\smessage open order place schedule shared\spublic unfurl`);

const ANY = `(?:re|un|de)?(?:${ACTS}|${ACTS_OR_THINGS}|${THINGS})`;
const SURE = `(?:re|un|de)?${ACTS}|(?:re|un|de)(?:${ACTS_OR_THINGS}|${THINGS})`;

const HOLDS_ACT = new RegExp(`(?:^| )(?:and|or|then|${SURE})(?: |$)`);
const MAY_HOLD_ACT = new RegExp(`(?:^| )(?:and|or|then|${ANY})(?: |$)`);
/** "sendMessage", "/reboot"; but "/push_rules" are read. */
const IS_CALL = new RegExp(`^(?:(?:${SURE})(?: |$)|${ACTS_OR_THINGS}(?:$| .*[^s]$))`);
/** "chat.postMessage" */
const IS_ACTING_METHOD = new RegExp(`^(?:${ANY}|${METHODS})(?: |$)`);

const BETWEEN_WORDS = /[\W_]+|(?<=[a-z\d])(?=[A-Z])|(?<=[A-Z])(?=[A-Z][a-z])/g;
/** Telegram takes "sendmessage", too. */
const BEFORE_OBJECT = /(?<=[a-z]{2})(?=chat|document|media|message|photo|poll|video|voice|webhook)/g;
const wordsOf = (name: string) => name.replace(BETWEEN_WORDS, ' ').trim().toLowerCase().replace(BEFORE_OBJECT, ' ');

/** Whether a tool does something besides what the verb says with which its name begins. */
export const alsoActs = (verb: string, more: string): boolean =>
  (verb === 'get' ? HOLDS_ACT : MAY_HOLD_ACT).test(wordsOf(more));

function isCall(name: string): boolean {
  const method = name.slice(name.search(/[^.:]*$/));
  return (method === name ? IS_CALL : IS_ACTING_METHOD).test(wordsOf(method));
}

/** Names of the user's own: projects, and what lies in them. */
const IN_PROJECT = /\/repos(?:itories)?\/[^/]+\/[^/]+(?:\/(?:branches|compare|contents|git|src)\/.*)?/;
/** It only says in which form to answer, or what answers. */
const ENDING = /(?:\.(?:json|xml|php|do|action|aspx?|jsp|cgi))?(?:;.*)?$/i;

function pathActs(path: string): boolean {
  const decode = (name: string) =>
    attempt(() => decodeURIComponent(name), name)
      .trim()
      .replace(ENDING, '');
  const names = path.replace(IN_PROJECT, '').split('/').filter(Boolean).map(decode);
  // "/cache/clear-all" does so; "/settings/delete-policy" is one of the settings.
  const isName = (name: string, index: number) => name.includes('-') && names[index - 1]?.endsWith('s');
  return names.some((name, index) => !isName(name, index) && isCall(name));
}

/** In "?disable=300" the field itself does so, and "?set=" chooses what to read. */
const IS_ACT = new RegExp(`^(?!set$)(?:${SURE})$`, 'i');
const NAMES_CALL = /act|call|c[omn]*m[an]*d|func|method|mode|oper|power|^(?:do|op)$/i;
const STATEMENT =
  /^\s*(?:(?:alter|create|delete|drop|insert|truncate)\s+(?:database|from|into|table)|update\s+\S+\s+set)\s|(?:^|[\s}])mutation\b[^"]*\{/i;

const fieldActs = ([key, value]: [string, string]) =>
  IS_ACT.test(key) || STATEMENT.test(value) || (NAMES_CALL.test(key) && (isCall(value) || alsoActs('get', value)));

/** Whether an address says what is done there. Services that name their calls so take them by GET as well. */
export function addressActs(address: string): boolean {
  const url = attempt(() => new URL(address));
  return !url || pathActs(url.pathname) || [...url.searchParams].some(fieldActs);
}
