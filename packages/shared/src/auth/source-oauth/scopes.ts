/**
 * Decides which scopes a sign-in asks for. Tables map a service name to its scopes, and each
 * getter prefers the caller's own list, then the named service, then a default service. Google and
 * Microsoft lists get the scopes that the sign-in itself depends on, while a Slack list is used as
 * given.
 */
type ScopeTable = Readonly<Record<string, readonly string[]>>;

const googleScope = (name: string) => `https://www.googleapis.com/auth/${name}`;
const graphScope = (name: string) => `https://graph.microsoft.com/${name}`;

/**
 * The email lookup after the Google sign-in depends on this scope.
 */
const GOOGLE_ALWAYS = [googleScope('userinfo.email')];
/**
 * User.Read lets the exchange read the account. offline_access brings a refresh token and is no
 * Graph scope, so it gets no prefix.
 */
const MICROSOFT_ALWAYS = [graphScope('User.Read'), 'offline_access'];

const google = (...names: string[]) => [...names.map(googleScope), ...GOOGLE_ALWAYS];
const microsoft = (...names: string[]) => [...names.map(graphScope), ...MICROSOFT_ALWAYS];

export const GOOGLE_SERVICE_SCOPES = {
  gmail: google('gmail.modify', 'gmail.compose'),
  calendar: google('calendar'),
  drive: google('drive'),
  docs: google('documents'),
  sheets: google('spreadsheets'),
  youtube: google('youtube.readonly', 'youtube.force-ssl'),
  searchconsole: google('webmasters.readonly'),
};

export const MICROSOFT_SERVICE_SCOPES = {
  outlook: microsoft('Mail.ReadWrite', 'Mail.Send'),
  'microsoft-calendar': microsoft('Calendars.ReadWrite'),
  onedrive: microsoft('Files.ReadWrite'),
  teams: microsoft('Chat.ReadWrite', 'ChannelMessage.Send'),
  sharepoint: microsoft('Sites.ReadWrite.All'),
};

const SLACK_AREAS = {
  messaging: ['chat:write'],
  channels: ['channels:read', 'channels:history', 'groups:read', 'groups:history'],
  users: ['users:read', 'users:read.email'],
  files: ['files:read', 'files:write'],
};

/**
 * "full" is built from the areas, so a scope added to an area is in it too: now 9 from the areas
 * and 8 more.
 */
export const SLACK_SERVICE_SCOPES = {
  ...SLACK_AREAS,
  full: [
    ...Object.values(SLACK_AREAS).flat(),
    'reactions:read',
    'reactions:write',
    'im:read',
    'im:history',
    'im:write',
    'mpim:read',
    'mpim:history',
    'search:read',
  ],
};

/** Scopes of one's own go before the service's. */
export interface ScopeChoice {
  service?: string;
  scopes?: string[];
}

export interface SlackScopeChoice {
  service?: string;
  userScopes?: string[];
}

/**
 * `hasOwn` keeps a service called "constructor" from finding an inherited member.
 */
const lookUp = (table: ScopeTable, service = '') => (Object.hasOwn(table, service) ? table[service] : undefined);
/**
 * Adds what is missing and keeps the order: a, b with b, c needed gives a, b, c.
 */
const including = (scopes: string[], needed: string[]) => [...scopes, ...needed.filter((one) => !scopes.includes(one))];

/**
 * An empty list counts as no choice, and an unknown service gets the Gmail scopes.
 */
export function getGoogleScopes({ service, scopes }: ScopeChoice): readonly string[] {
  if (scopes?.length) return including(scopes, GOOGLE_ALWAYS);
  return lookUp(GOOGLE_SERVICE_SCOPES, service) ?? GOOGLE_SERVICE_SCOPES.gmail;
}

export function getMicrosoftScopes({ service, scopes }: ScopeChoice): readonly string[] {
  if (scopes?.length) return including(scopes, MICROSOFT_ALWAYS);
  return lookUp(MICROSOFT_SERVICE_SCOPES, service) ?? MICROSOFT_SERVICE_SCOPES.outlook;
}

/**
 * Nothing is added to the caller's list, so it must already hold all that is wanted.
 */
export function getSlackScopes({ service, userScopes }: SlackScopeChoice): readonly string[] {
  if (userScopes?.length) return userScopes;
  return lookUp(SLACK_SERVICE_SCOPES, service) ?? SLACK_SERVICE_SCOPES.full;
}
