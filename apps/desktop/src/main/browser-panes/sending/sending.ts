/** What a page wants to send, read as far as it can be. */
export interface Sending {
  /** The one that the server goes by. */
  method: string;
  origin: string;
  path: string[];
  query: Record<string, unknown>;
  /** Fields or JSON where the body holds such, else its text; undefined when nobody can tell what it is. */
  body: unknown;
}

export interface RawSending {
  method: string;
  url: string;
  headers?: Record<string, string>;
  /** Null where there is none, undefined where it is too long or a file. */
  body: string | null | undefined;
}

const OVERRIDES = /^x-(http-)?method(-override)?$/i;
const READING = new Set(['GET', 'HEAD', 'OPTIONS']);

/** Repeated names become a list, so that none of them is overlooked. */
function fieldsOf(entries: Iterable<[string, unknown]>): Record<string, unknown> {
  const fields = new Map<string, unknown[]>();
  for (const [name, value] of entries) fields.set(name, [...(fields.get(name) ?? []), value]);
  return Object.fromEntries([...fields].map(([name, values]) => [name, values.length === 1 ? values[0] : values]));
}

/** A part with a file also says its name. */
function readParts(text: string, type: string): unknown {
  const boundary = /boundary="?([^";]+)/i.exec(type)?.[1];
  const parts = boundary ? text.split(`--${boundary}`).slice(1, -1) : [];
  const entries = parts.map((part): [string, unknown] => {
    const [head = '', ...rest] = part.split('\r\n\r\n');
    const [, file] = /filename="([^"]*)"/.exec(head) ?? [];
    const value = rest.join('\r\n\r\n').replace(/\r\n$/, '');
    return [/name="([^"]*)"/.exec(head)?.[1] ?? '', file === undefined ? value : { file, value }];
  });
  return entries.length > 0 ? fieldsOf(entries) : text;
}

/** JSON also comes as plain text, since a page needs no leave to send that to another site. */
export function readText(text: string): unknown {
  if (!/^\s*[[{]/.test(text)) return text;
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

function readBody(body: RawSending['body'], type: string): unknown {
  if (!body) return body;
  if (type.startsWith('multipart/form-data')) return readParts(body, type);
  return type.startsWith('application/x-www-form-urlencoded') ? fieldsOf(new URLSearchParams(body)) : readText(body);
}

const headerOf = (headers: Record<string, string>, name: RegExp): string =>
  Object.entries(headers).find(([key]) => name.test(key))?.[1] ?? '';

export function readSending({ method, url, headers = {}, body }: RawSending): Sending {
  const { origin, protocol, host, pathname, searchParams } = new URL(url);
  const query = fieldsOf(searchParams);
  const override = headerOf(headers, OVERRIDES) || query['_method'];
  return {
    // A reading method may only be made into a changing one, never the other way round.
    method: (READING.has(method) && override ? String(override) : method).toUpperCase(),
    origin: origin === 'null' ? `${protocol}//${host}` : origin,
    path: pathname.split('/').slice(1),
    query,
    body: readBody(body, headerOf(headers, /^content-type$/i)),
  };
}

export const changesNothing = ({ method }: Sending): boolean => READING.has(method);

export const addressOf = ({ origin, path }: Sending): string => `${origin}/${path.join('/')}`;
