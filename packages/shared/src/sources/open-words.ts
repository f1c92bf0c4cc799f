import { SECRET_ENV_NAME } from './types.ts';

/** Short names that would also be found inside harmless ones. */
const SHORT_SECRET_NAME = /(?:^|[_-])(?:cookie|pass|passphrase|pwd|pat|pin|jwt|bearer|sig|signature)$/i;

/** Of a variable, a header or a parameter in an address. */
export const isSecretName = (name: string): boolean => SECRET_ENV_NAME.test(name) || SHORT_SECRET_NAME.test(name);

const OPEN_NAMES = `
  accept account agent app audience author board branch browser bucket calendar caps channel city class client-id cluster
  collection column command config context control count country cp currency cwd database date db depth device dir
  directory domain dst email encoding endpoint event exclude ext feature field file filter folder format from group headless
  height host hostname image include index input instance interval kind label lang language level limit locale location
  log max method min mode model module mount name namespace network offset order org organisation organization output
  owner package page path platform policy port profile project project-id project-ref protocol provider python ref region
  registry repo repository retries role root schema scope server service sheet site size sort source space spreadsheet
  src stage status store subdomain table target team template tenant theme timeout timezone title tool toolset topic
  transport type unit uri url user username version viewport volume width with workspace zone`;
const OPEN_NAME = new RegExp(`(?:^|[^a-z])(?:${OPEN_NAMES.trim().split(/\s+/).join('|')})s?$`);

/** Whether the last word of a name tells what its value is: "--log-level", "DATABASE_HOST", "?pageSize=". */
export const isOpenName = (name: string): boolean =>
  OPEN_NAME.test(name.replaceAll(/(?<=[a-z])(?=[A-Z])/g, '-').toLowerCase());

/** Says nothing, whatever it stands for. */
const OPEN_VALUE =
  /^(?:|true|false|yes|no|on|off|all|none|auto|stdio|sse|https?|streamable-http|latest|debug|info|warn|error|v?\d{1,5}(?:\.\d{1,5}){0,3}|\$[a-z_]\w*|\$\{[a-z_]\w*\})$/i;
export const isOpenValue = (value: string): boolean => OPEN_VALUE.test(value);

/** An option that stands alone, so that the next word isn't its value. */
const FLAG =
  /^-(?:[ditymq]|it|ti|rm|jar|stdio|-(?:yes|rm|init|quiet|interactive|tty|stdio|sse|http|verbose|debug|read-?only|headless|isolated|silent|(?:no|prefer|experimental|allow|enable|disable)-.+))$/i;
export const isFlag = (word: string): boolean => FLAG.test(word);

/** These run what a later word names. */
const LAUNCHERS =
  'npx|uvx|npm|pnpm|yarn|bunx?|node|deno|python3?|uv|pipx|docker|podman|java|go|cmd|(?:ba|z)?sh|powershell|pwsh';
const LAUNCHER = new RegExp(`(?:^|[/\\\\])(?:${LAUNCHERS})(?:\\.\\w+)?$`, 'i');
const THEIR_WORD = /^(?:\/c|(?:(?:run|exec|dlx|x|tool|start|serve|server|mcp|streamable-?http)(?:-|$))+)$/i;
export const isLauncher = (command: string): boolean => LAUNCHER.test(command);
export const isLaunching = (word: string): boolean => isLauncher(word) || THEIR_WORD.test(word);

/** Of letters that can be spoken, as no key of any length is: "garden", "getUser", "oauth2", "v1", "2024". */
function isWord(text: string): boolean {
  if (/^(?:v?\d{1,4}|[a-z]{2,5}\d|[a-z]{1,4}|[A-Z]{1,5})$/.test(text)) return true;
  const isSpelled = /^[A-Z]?[a-z]{2,}(?:[A-Z][a-z]+)*$/.test(text) && !/[^aeiouy]{5}/i.test(text);
  return isSpelled && text.replaceAll(/[^A-Z]/g, '').length * 3 <= text.length;
}

export const isWordy = (text: string): boolean => text.split(/[-_.,+~]/).every((part) => !part || isWord(part));

const PROGRAM = /^@?[\w.-]+(?:[/:@=]{1,2}[\w.^~-]+)*$/;
/** "@acme/context7-mcp@latest", "ghcr.io/acme/server:1.2" */
export const isProgram = (text: string): boolean =>
  PROGRAM.test(text) && text.split(/[/:@=_-]+/).every((part) => isWordy(part) || part.length < 10);
