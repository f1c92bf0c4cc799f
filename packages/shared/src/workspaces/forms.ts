import { attempt } from '@velto/core/attempt';
import { PLATFORM_IDS } from '../protocol/messaging.ts';
import { safeJsonParse } from '../utils/disk/files.ts';
import { isRecord } from '../utils/is-record.ts';

/**
 * How one tells a record of ours from what others keep under the same name: by its form, whoever wrote it. A workspace
 * can be any folder; people and agents write our files by hand, and git brings them along. The name is that of the
 * folder in which the record lies.
 */
export type Form = (text: string, name: string) => boolean;

type Stored = Record<string, unknown>;

interface JsonForm {
  fits: (stored: unknown) => boolean;
  /** What only ours say. It counts where the text can't be parsed. */
  traces: RegExp;
  /** Such a text is ours as well when it names none but these fields. */
  fields?: readonly string[];
  /** We leave none without any content. */
  isNeverEmpty?: boolean;
}

const words = (text: string) => text.split(/\s+/);
const FIELD = /["']?([\p{L}\p{N}_$-]+)["']?\s*:/gu;

/** A power cut can leave nothing but zeros. */
const saysNothing = (text: string) => !/[^\s\0{}[\]",:\uFEFF]/.test(text);

function parse(text: string): unknown {
  return attempt(() => safeJsonParse(text));
}

const isEmpty = (stored: unknown) =>
  stored === null || (typeof stored === 'object' && Object.keys(stored).length === 0);

/** Nothing speaks against an empty one, nor is there anything to lose in it. */
const jsonForm =
  ({ fits, traces, fields = [], isNeverEmpty = false }: JsonForm): Form =>
  (text) => {
    const stored = parse(text);
    if (stored === undefined ? saysNothing(text) : isEmpty(stored)) return !isNeverEmpty;
    if (stored !== undefined) return fits(stored);
    const named = Array.from(text.matchAll(FIELD), ([, field]) => field!);
    return traces.test(text) || (named.length > 0 && named.every((field) => fields.includes(field)));
  };

const ofRecord = (fits: (stored: Stored) => boolean) => (stored: unknown) => isRecord(stored) && fits(stored);
const ofList = (fits: (entry: Stored) => boolean) => (stored: unknown) =>
  Array.isArray(stored) && (stored.length === 0 || stored.some((entry) => isRecord(entry) && fits(entry)));
const hasOnly = (stored: Stored, fields: readonly string[]) => Object.keys(stored).every((key) => fields.includes(key));
const hasSome = (stored: Stored, fields: readonly string[]) => fields.some((key) => stored[key] !== undefined);
const hasId = ({ id }: Stored) => typeof id === 'string';
const idBegins = ({ id }: Stored, start: string) => typeof id === 'string' && id.startsWith(start);

const SESSION_DEFAULTS = words('permissionMode cyclablePermissionModes enabledSourceSlugs defaultLlmConnection');
const ALL_DEFAULTS = [...SESSION_DEFAULTS, ...words('model thinkingLevel workingDirectory colorTheme')];
const WORKSPACE_FIELDS = words('id name slug defaults createdAt updatedAt');

const workspaceForm = jsonForm({
  fits: ofRecord((stored) => {
    const { defaults, localMcpServers } = stored;
    if (idBegins(stored, 'ws_') || isRecord(localMcpServers)) return true;
    if (!isRecord(defaults)) return false;
    // Older versions wrote them into whatever was there, with the time.
    const isOurFile = hasOnly(stored, WORKSPACE_FIELDS) || typeof stored.updatedAt === 'number';
    return hasSome(defaults, SESSION_DEFAULTS) || (hasOnly(defaults, ALL_DEFAULTS) && isOurFile);
  }),
  traces: new RegExp(`"(?:ws_\\w+|localMcpServers|${SESSION_DEFAULTS.join('|')})"`),
  isNeverEmpty: true,
});

const PERMISSIONS = words(`allowedBashPatterns deniedBashPatterns allowedMcpPatterns deniedMcpPatterns
  allowedApiEndpoints allowedWritePaths blockedTools blockedCommandHints`);

const isDay = (value: unknown) => /^\d{4}-\d\d-\d\d$/.test(`${value}`);

const permissionsForm = jsonForm({
  fits: ofRecord((stored) => hasSome(stored, PERMISSIONS) || (hasOnly(stored, ['version']) && isDay(stored.version))),
  traces: new RegExp(`"(?:${PERMISSIONS.join('|')})"`),
});

const doesSomething = (matcher: unknown) => isRecord(matcher) && hasSome(matcher, ['actions', 'hooks']);

/** The lists stand under the names of events; by mistake there is one list of all. */
const isAutomations = (events: unknown) =>
  isRecord(events)
    ? Object.entries(events).every(([event, list]) => /^[A-Z]/.test(event) || [list].flat().some(doesSomething))
    : Array.isArray(events) && events.some(doesSomething);

const automationsForm = jsonForm({
  fits: ofRecord(({ automations, tasks, hooks }) => [automations, tasks, hooks].some(isAutomations)),
  traces: /"(?:automations|actions|matcher)"/,
  fields: words('version settings tasks hooks'),
});

/** A record that holds one list, or something else in its place by mistake. */
const listForm = (name: string, fits: (entry: Stored) => boolean, ...others: string[]): Form =>
  jsonForm({
    fits: ofRecord((stored) =>
      Array.isArray(stored[name]) ? ofList(fits)(stored[name]) : hasOnly(stored, ['version', name, ...others]),
    ),
    traces: new RegExp(`"${name}"`),
    fields: ['version'],
  });

const labelsForm = listForm('labels', (label) => hasId(label) || 'children' in label);
const viewsForm = listForm(
  'views',
  (view) => 'expression' in view || (hasId(view) && hasOnly(view, words('id name description color'))),
);
const triggersForm = listForm('triggers', (trigger) => hasSome(trigger, ['transport', 'auth']));

const FOLDER_FIELDS = words('id name color projectId memberIds createdAt updatedAt');

const foldersForm = jsonForm({
  fits: ofList((folder) => hasId(folder) && (/^[a-z]*fold_/.test(`${folder.id}`) || hasOnly(folder, FOLDER_FIELDS))),
  traces: /"[a-z]*fold_/,
  fields: FOLDER_FIELDS,
});

/** Of the logs, the first line tells. */
const eventsForm = jsonForm({
  fits: ofRecord(({ source }) => source === 'velto-agent/automations'),
  traces: /"source":"velto-agent\/automations"/,
  isNeverEmpty: true,
});
const runsForm = jsonForm({
  fits: ofRecord((entry) => 'matcherId' in entry || (hasId(entry) && 'ok' in entry)),
  traces: /"(?:ok|matcherId)":/,
});

/** The files that a workspace keeps for itself. What else is in its folder may be anybody's. */
export const FILE_FORMS = {
  'config.json': workspaceForm,
  'permissions.json': permissionsForm,
  'automations.json': automationsForm,
  'triggers.json': triggersForm,
  'views.json': viewsForm,
  'statuses/config.json': listForm('statuses', hasId, 'defaultStatusId'),
  'labels/config.json': (text, name) => labelsForm(text, name) || /"smartLabels"\s*:\s*\[/.test(text),
  'folders.json': foldersForm,
  'project-folders.json': foldersForm,
  'source-folders.json': foldersForm,
  'skill-folders.json': foldersForm,
  'automation-folders.json': foldersForm,
  'flow-folders.json': foldersForm,
  'events.jsonl': eventsForm,
  'events.old.jsonl': eventsForm,
  'automations-history.jsonl': runsForm,
  'automations-retry-queue.jsonl': runsForm,
  'automations-open-runs.jsonl': runsForm,
} as const satisfies Record<string, Form>;

/** Of a workspace that an older version has connected to a chat platform. */
export const messagingForm = jsonForm({
  fits: ofRecord(({ platforms }) => isRecord(platforms) && hasOnly(platforms, PLATFORM_IDS)),
  traces: /"platforms"/,
});

const PROJECT_DETAILS = words('details workingDirectory colorTheme folderId kanbanColumns');
const PROJECT_FIELDS = [...PROJECT_DETAILS, ...words('id slug name description createdAt updatedAt')];

export const projectForm = jsonForm({
  fits: ofRecord(
    (stored) => idBegins(stored, 'proj_') || (hasSome(stored, PROJECT_DETAILS) && hasOnly(stored, PROJECT_FIELDS)),
  ),
  traces: /"(?:proj_\w+|kanbanColumns)"/,
  fields: PROJECT_FIELDS,
});

const SOURCE_TYPES = words('mcp api local browser');
const SOURCE_FIELDS = [
  ...SOURCE_TYPES,
  ...words(`id name slug enabled provider type createdAt updatedAt brand tagline icon isAuthenticated connectionStatus
    connectionError said lastTestedAt costPerCallUsd`),
];

export const sourceForm = jsonForm({
  fits: ofRecord(
    (stored) =>
      SOURCE_TYPES.includes(`${stored.type}`) ||
      (hasSome(stored, stored.type === undefined ? [...SOURCE_TYPES, 'slug'] : SOURCE_TYPES) &&
        hasOnly(stored, SOURCE_FIELDS)),
  ),
  traces: new RegExp(`"type"\\s*:\\s*"(?:${SOURCE_TYPES.join('|')})"`),
  fields: SOURCE_FIELDS,
});

const COLLEAGUE_FIELDS = words(`version id name role icon instructions steps model llmConnection sources skills flows
  automations files bornFrom createdAt updatedAt`);

export const colleagueForm = jsonForm({
  fits: ofRecord(
    (stored) =>
      'instructions' in stored ||
      [stored.sources, stored.skills, stored.files].every(Array.isArray) ||
      ('role' in stored && hasOnly(stored, COLLEAGUE_FIELDS)),
  ),
  traces: /"(?:instructions|llmConnection|bornFrom)"/,
  fields: COLLEAGUE_FIELDS,
});

const isCard = (block: unknown) => isRecord(block) && hasId(block) && hasSome(block, ['prompt', 'x']);

export const canvasForm = jsonForm({
  fits: ofRecord(({ blocks, edges }) => Array.isArray(blocks) && (Array.isArray(edges) || blocks.some(isCard))),
  traces: /"(?:blocks|edges)"/,
});

const YAML_FIELD = /(?:^|[\s{,])["']?([\p{L}\p{N}_-]+)["']?\s*:(?=\s|$)/gmu;
const PLAN_FIELDS = words('version id title description revision goal project cwd runner token_budget steps nodes');
/** The beginning of a file that was cut off before its list. */
const PLAN_HEAD = words('id title');

const STEP_FIELDS = words(`id title prompt kind model llmConnection permissionMode labels sources skills attachments
  depends_on inputs outputs when trigger retry timeout`);

const isStep = (fields: readonly string[]) =>
  fields.includes('prompt') && (fields.includes('id') || fields.every((field) => STEP_FIELDS.includes(field)));

const YAML_LINE = /^( *)["']?([\p{L}\p{N}_-]+)["']?\s*:(?=\s|$)/u;

/** The fields of each entry of a list, told by how far they are indented. */
function fieldsOfEntries(lines: readonly string[]): string[][] {
  const entries: string[][] = [];
  let [dash, column] = [-1, -1];
  for (const line of lines) {
    if (/^[^\s#-]/.test(line)) break;
    const start = /^ *-(?=\s|$)/.exec(line)?.[0].length ?? 0;
    if (start && (dash < 0 || start === dash)) {
      [dash, column] = [start, -1];
      entries.push([]);
    }
    const [, indent, field] = YAML_LINE.exec(' '.repeat(start) + line.slice(start)) ?? [];
    if (!field) continue;
    if (column < 0) column = indent!.length;
    if (indent!.length === column) entries.at(-1)?.push(field);
  }
  return entries;
}

/** Without a parser, which would hold up a list of thousands. */
function yamlForm(list: string): Form {
  const inBrackets = new RegExp(`\\b${list}["']?\\s*:\\s*[[{]`);
  const inLines = new RegExp(`^${list}\\s*:\\s*(?:#.*)?\\r?$`);
  return (text) => {
    const fields = new Set(Array.from(text.matchAll(YAML_FIELD), ([, field]) => field!));
    const isPlan = [...fields].every((field) => PLAN_FIELDS.includes(field));
    const isHead =
      isPlan && PLAN_HEAD.every((field) => fields.has(field)) && (fields.has('version') || fields.has('goal'));
    if (!fields.has(list)) return isHead || saysNothing(text);
    if (isPlan) return true;
    // Other files speak of prompts too: those of a form, or in the text of a script.
    if (!fields.has('prompt') || inBrackets.test(text)) return fields.has('prompt');
    const lines = text.split('\n');
    return fieldsOfEntries(lines.slice(lines.findIndex((line) => inLines.test(line)) + 1)).some(isStep);
  };
}

export const flowForm = yamlForm('steps');
export const taskForm = yamlForm('nodes');

export const isSessionHeader = (stored: unknown): stored is Stored =>
  isRecord(stored) && ('workspaceRootPath' in stored || typeof stored.lastUsedAt === 'number');

/** Many programs keep a log of that name. */
export const sessionForm = jsonForm({
  fits: isSessionHeader,
  traces: /"(?:workspaceRootPath|lastUsedAt)":/,
  isNeverEmpty: true,
});
