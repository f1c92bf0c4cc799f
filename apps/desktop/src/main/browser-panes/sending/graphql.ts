import { addressOf, type Sending } from './sending.ts';

const FIELDS = new Set(['query', 'variables', 'operationName', 'extensions']);
const ENDPOINT = /\/_?(graphql|gql)(\.json)?\/?$/i;
const OPERATION_NAME = /^op(eration)?_?(name)?$/i;
/** Comments, texts, and then what may hold anything. */
const TOKENS = /#[^\n\r]*|"""(?:\\"""|[^])*?"""|"(?:\\.|[^"\\\n\r])*"|\w+|[^\s\w]/g;

/** The words that begin the definitions of a document; "{" for a query without a name. */
function definitionsOf(document: string): string[] {
  const begins: string[] = [];
  let depth = 0;
  let isBetween = true;
  for (const [token] of document.matchAll(TOKENS)) {
    if (token.startsWith('#') || token === ',' || token === '\uFEFF') continue;
    if (depth === 0 && isBetween) begins.push(token);
    isBetween = false;
    if ('{(['.includes(token)) depth++;
    if ('})]'.includes(token)) depth--;
    if (depth === 0 && token === '}') isBetween = true;
  }
  return depth === 0 ? begins : [];
}

function isQuery(request: unknown): boolean {
  if (typeof request !== 'object' || request === null) return false;
  const { query } = request as { query?: unknown };
  if (typeof query !== 'string' || !Object.keys(request).every((name) => FIELDS.has(name))) return false;
  const begins = definitionsOf(query);
  return begins.some((begin) => begin !== 'fragment') && begins.every((begin) => /^(\{|query|fragment)$/.test(begin));
}

/** GraphQL reads by POST. Only its own address: any other may act whatever it is sent. */
export function onlyQueries(sending: Sending, text: string | null | undefined): boolean {
  const { method, query, body } = sending;
  if (method !== 'POST' || !ENDPOINT.test(addressOf(sending))) return false;
  if (!Object.keys(query).every((name) => OPERATION_NAME.test(name))) return false;
  // Of two fields of one name a server may take the one that isn't seen here.
  if (JSON.stringify(body) !== text?.trim()) return false;
  return Array.isArray(body) ? body.length > 0 && body.every(isQuery) : isQuery(body);
}
