import { attempt } from '@velto/core/attempt';

/** A path that ends in one of these alone does it; at "/report" or "/archive" something is read. */
const PLAIN_ACTS = 'add|cancel|create|delete|edit|publish|remove|restart|send|shutdown|submit|trigger|update|upload';

const ACTS =
  `${PLAIN_ACTS}|accept|answer|approve|archive|assign|ban|buy|clear|convert|copy|decline|disable|enable|execute|follow|` +
  'forward|import|insert|install|invite|join|kick|leave|merge|move|pay|pin|place|promote|push|put|reject|rename|reply|' +
  'repost|reset|restore|restrict|revoke|save|schedule|set|stop|unarchive|unban|uninstall|unpin|write';

/** "orderBook" and "openOrders" are read, "market.order" orders. */
const ALL_ACTS = `${ACTS}|call|close|complete|end|like|mark|me(?=M)|open|order|post|run|share|shared(?=P)|start|unfurl|vote`;

const SHAPES = [
  new RegExp(`/(?:${PLAIN_ACTS}|logout)$`, 'i'),
  // "chat.postMessage", "messages.send"
  new RegExp(`\\.(?:${ALL_ACTS})(?![a-z])[^./]*$`),
  // "sendMessage", "send_message"; but "create-react-app" is a project.
  new RegExp(`/(?:${ACTS})(?=[A-Z_])[^./]*$`),
  // Telegram takes "sendmessage", too.
  new RegExp(`[/.](?:${ALL_ACTS})(?:chat|document|forum|media|message|my|photo|poll|video|voice|webhook)[^./]*$`, 'i'),
];

/** As it is sent, without an ending that says only in which form to answer, or what answers, and without "…;session=1.2". */
function sentPath(path: string): string {
  const { pathname } = new URL(`http://host/${path}`);
  return attempt(() => decodeURIComponent(pathname), pathname)
    .replace(/;[^/]*/g, '')
    .replace(/[\s/]+$/, '')
    .replace(/\.(?:json|xml|php|do|action|aspx?|jsp|cgi)$/i, '');
}

/** Whether a path says what is done there. Services that name their calls so take them by GET as well. */
export function endsInAct(path: string): boolean {
  const sent = attempt(() => sentPath(path));
  return sent === undefined || SHAPES.some((shape) => shape.test(sent));
}
