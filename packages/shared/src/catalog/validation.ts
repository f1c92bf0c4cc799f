/*
 * Turns unknown JSON into a typed `Catalog` by rebuilding it piece by piece. `validateCatalog`
 * sends each section through `validateSection`, which runs the validator of that section on its
 * entries and leaves out those for which it returns undefined. The validators share the small
 * readers at the end, which yield undefined for a value of the wrong kind. What is undefined in a
 * required field drops the entry, and in an optional one only the field. Matchers, flows and the
 * extra fields of webhooks are passed on without a look inside.
 */
import { compact } from '../utils/compact.ts';
import { debug } from '../utils/debug.ts';
import { isRecord } from '../utils/is-record.ts';
import {
  MCP_AUTH_TYPES,
  MCP_TRANSPORTS,
  type AutomationCatalogEntry,
  type BrowserConnection,
  type BrowserOperation,
  type Catalog,
  type CatalogAction,
  type CatalogEntry,
  type CatalogMcpConnection,
  type FlowCatalogEntry,
  type McpAuthType,
  type McpTransport,
  type SkillCatalogEntry,
  type ToolCatalogEntry,
} from './types.ts';

type Fields = Record<string, unknown>;

/** Of a catalog from outside, what is well-formed. Keeps named fields only and drops an entry, never the catalog. */
export function validateCatalog(value: unknown): Catalog {
  if (!isRecord(value)) {
    debug('[catalog] payload is not an object — returning empty catalog');
    return { version: 0, updatedAt: new Date(0).toISOString(), skills: [], tools: [], automations: [] };
  }
  // A version that is not a finite number counts as 0, the text "12" included, so such a catalog
  // loses to a higher version. `flows` appears only if the input has the key: `{}` gives no
  // `flows`, while `{ flows: 3 }` gives an empty list.
  return {
    version: Number.isFinite(value.version) ? (value.version as number) : 0,
    updatedAt: readText(value.updatedAt) ?? new Date(0).toISOString(),
    skills: validateSection(value.skills, 'skills', validateSkillEntry),
    tools: validateSection(value.tools, 'tools', validateToolEntry),
    automations: validateSection(value.automations, 'automations', validateAutomationEntry),
    ...('flows' in value && { flows: validateSection(value.flows, 'flows', validateFlowEntry) }),
  };
}

/**
 * A missing section is normal and stays silent; one of the wrong type is logged. Both give an
 * empty list.
 */
function validateSection<T>(section: unknown, name: string, validate: (entry: Fields) => T | undefined): T[] {
  if (section === undefined) return [];
  if (!Array.isArray(section)) {
    debug(`[catalog] section "${name}" is not an array — treating as empty`);
    return [];
  }
  // `flatMap` removes the empty lists that stand for dropped entries. The logged index is the
  // position in the input, not in the result.
  return section.flatMap((value: unknown, index) => {
    const entry = isRecord(value) ? validate(value) : undefined;
    if (!entry) debug(`[catalog] dropping malformed ${name} entry at index ${index}`);
    return entry ?? [];
  });
}

function validateSkillEntry(value: Fields): SkillCatalogEntry | undefined {
  const common = readCommonFields(value);
  const slug = readText(value.slug);
  const { skill, content } = value;
  // `content` and the description of the skill may be empty but must be strings, whereas slug and
  // names need at least one character.
  if (!common || !slug || typeof content !== 'string' || !isRecord(skill)) return undefined;
  const name = readText(skill.name);
  if (!name || typeof skill.description !== 'string') return undefined;
  const optional = {
    globs: readTexts(skill.globs),
    alwaysAllow: readTexts(skill.alwaysAllow),
    icon: readText(skill.icon),
    requiredSources: readTexts(skill.requiredSources),
  };
  return { ...common, slug, skill: { name, description: skill.description, ...compact(optional) }, content };
}

function validateToolEntry(value: Fields): ToolCatalogEntry | undefined {
  const common = readCommonFields(value);
  const slug = readText(value.slug);
  if (!common || !slug) return undefined;
  const fields = { ...common, slug, ...compact({ provider: readText(value.provider) }) };
  // An `mcp` object takes precedence over `browser`, so the result has just one of the two. If
  // that `mcp` object is malformed the tool is dropped, even when a valid `browser` stands beside
  // it.
  if (!isRecord(value.mcp) && isRecord(value.browser)) {
    const browser = readBrowserConnection(value.browser);
    return browser && { ...fields, browser };
  }
  const mcp = isRecord(value.mcp) ? readMcpConnection(value.mcp) : undefined;
  return mcp && { ...fields, mcp, ...compact({ oauthScopes: readTexts(value.oauthScopes) }) };
}

function readMcpConnection(value: Fields): CatalogMcpConnection | undefined {
  // The cast checks nothing; it only lets `includes` accept the value. The test on the next line
  // does the work and refuses "websocket", for example.
  const transport = value.transport as McpTransport;
  if (!MCP_TRANSPORTS.includes(transport)) return undefined;
  if (transport === 'stdio') {
    const command = readText(value.command);
    const env = isRecord(value.env) ? onlyTexts(value.env) : undefined;
    // `args` is kept or left out as a whole, since a command line with gaps would mean something
    // else. `env` is filtered value by value.
    return command ? { transport, command, ...compact({ args: readTexts(value.args), env }) } : undefined;
  }
  const url = readText(value.url);
  const authType = value.authType as McpAuthType;
  // A missing `authType` drops the tool; it is not read as "none".
  if (!url || !MCP_AUTH_TYPES.includes(authType)) return undefined;
  // Built from named fields, so a stray `command` on an HTTP connection does not get through.
  return { transport, url, authType, ...compact({ clientId: readText(value.clientId) }) };
}

function readBrowserConnection(value: Fields): BrowserConnection | undefined {
  const startUrl = readText(value.startUrl);
  if (!startUrl) return undefined;
  // Malformed operations are left out one by one, and if none remains the key is omitted. The
  // connection itself needs only `startUrl`.
  const operations = Array.isArray(value.operations) ? value.operations.flatMap(readOperation) : [];
  return {
    startUrl,
    ...compact({ signedInMarker: readText(value.signedInMarker) }),
    ...(operations.length > 0 && { operations }),
  };
}

function readOperation(value: unknown): BrowserOperation[] {
  if (!isRecord(value)) return [];
  const name = readText(value.name);
  const description = readText(value.description);
  return name && description ? [{ name, description, ...compact({ expect: readText(value.expect) }) }] : [];
}

function validateAutomationEntry(value: Fields): AutomationCatalogEntry | undefined {
  const common = readCommonFields(value);
  const actions = validateActions(value.actions);
  // The matcher only has to be an object; its content is handed on unchanged.
  if (!common || !actions || !isRecord(value.matcher)) return undefined;
  return { ...common, ...compact({ event: readText(value.event) }), matcher: value.matcher, actions };
}

/** One bad action drops the automation: what is left might do something else than its description says. */
function validateActions(value: unknown): CatalogAction[] | undefined {
  if (!Array.isArray(value) || value.length === 0) return undefined;
  const actions = value.flatMap((action: unknown) => validateAction(action) ?? []);
  // Each valid action adds exactly one item, so a shorter list means that one failed: of three
  // actions with one bad, two remain, and 2 is not 3.
  return actions.length === value.length ? actions : undefined;
}

export function validateAction(value: unknown): CatalogAction | undefined {
  if (!isRecord(value)) return undefined;
  if (value.type === 'prompt') {
    const prompt = readText(value.prompt);
    // `thinkingLevel` is passed on unchecked, which is why its type is `unknown`.
    const { thinkingLevel } = value;
    const optional = { llmConnection: readText(value.llmConnection), model: readText(value.model), thinkingLevel };
    return prompt ? { type: 'prompt', prompt, ...compact(optional) } : undefined;
  }
  if (value.type === 'webhook') {
    const url = readText(value.url);
    // Unlike the other actions, a webhook keeps its further fields, such as `method: 'PUT'`. The
    // spread comes first so that the checked `type` and `url` have the last word.
    return url ? { ...value, type: 'webhook', url } : undefined;
  }
  return value.type === 'deny' ? { type: 'deny', ...compact({ reason: readText(value.reason) }) } : undefined;
}

function validateFlowEntry(value: Fields): FlowCatalogEntry | undefined {
  const common = readCommonFields(value);
  const slug = readText(value.slug);
  const { flow } = value;
  if (!common || !slug || !isRecord(flow)) return undefined;
  // A flow needs an id, a title and at least one step; what the steps contain is not examined
  // here.
  if (!readText(flow.id) || !readText(flow.title) || !Array.isArray(flow.steps) || flow.steps.length === 0) {
    return undefined;
  }
  return { ...common, slug, flow: flow as FlowCatalogEntry['flow'] };
}

function readCommonFields(value: Fields): CatalogEntry | undefined {
  const [id, name] = [readText(value.id), readText(value.name)];
  const [tagline, category] = [readText(value.tagline), readText(value.category)];
  if (!id || !name || !tagline || !category) return undefined;
  return { id, name, tagline, category, ...compact({ icon: readText(value.icon), docsUrl: readText(value.docsUrl) }) };
}

/**
 * Treats an empty string like a missing value, which is what makes required texts non-empty
 * throughout.
 */
function readText(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined;
}

/**
 * All or nothing: one item that is not a string discards the list. An empty list passes.
 */
function readTexts(value: unknown): string[] | undefined {
  return Array.isArray(value) && value.every((item) => typeof item === 'string') ? value : undefined;
}

/**
 * Does not use `readText`, because an empty value has a meaning here: the user supplies it when
 * adding the tool.
 */
function onlyTexts(value: Fields): Record<string, string> {
  return Object.fromEntries(
    Object.entries(value).filter((entry): entry is [string, string] => typeof entry[1] === 'string'),
  );
}
