type PathRules = readonly (readonly [path: RegExp, service: string])[];

const GOOGLE_HOSTS = new Map([
  ['calendar.googleapis.com', 'calendar'],
  ['drive.googleapis.com', 'drive'],
  ['gmail.googleapis.com', 'gmail'],
  ['docs.googleapis.com', 'docs'],
  ['sheets.googleapis.com', 'sheets'],
  ['youtube.googleapis.com', 'youtube'],
  ['searchconsole.googleapis.com', 'searchconsole'],
  ['webmasters.googleapis.com', 'searchconsole'],
]);

const GOOGLE_PATHS: PathRules = [
  [/^\/calendar\//i, 'calendar'],
  [/^\/drive\//i, 'drive'],
  [/^\/gmail\//i, 'gmail'],
  [/^\/(v1\/documents|documents\/)/i, 'docs'],
  [/^\/(v4\/spreadsheets|spreadsheets\/)/i, 'sheets'],
  [/^\/youtube\//i, 'youtube'],
  [/^\/webmasters\//i, 'searchconsole'],
];

const GRAPH_PATHS: PathRules = [
  [/\/me\/messages|\/mail/i, 'outlook'],
  [/\/me\/(calendar|events)/i, 'microsoft-calendar'],
  [/\/me\/drive|\/drives/i, 'onedrive'],
  [/\/teams|\/chats/i, 'teams'],
  [/\/sites/i, 'sharepoint'],
];

const parse = (baseUrl = '') => URL.parse(baseUrl) ?? { hostname: '', pathname: '' };
const byPath = (rules: PathRules, pathname: string) => rules.find(([path]) => path.test(pathname))?.[1];

export function inferGoogleServiceFromUrl(baseUrl: string | undefined): string | undefined {
  const { hostname, pathname } = parse(baseUrl);
  return /^(www\.)?googleapis\.com$/.test(hostname) ? byPath(GOOGLE_PATHS, pathname) : GOOGLE_HOSTS.get(hostname);
}

export function inferSlackServiceFromUrl(baseUrl: string | undefined): string | undefined {
  return /^(api\.)?slack\.com$/.test(parse(baseUrl).hostname) ? 'full' : undefined;
}

export function inferMicrosoftServiceFromUrl(baseUrl: string | undefined): string | undefined {
  const { hostname, pathname } = parse(baseUrl);
  if (hostname === 'graph.microsoft.com') return byPath(GRAPH_PATHS, pathname);
  return /^outlook\.office(365)?\.com$/.test(hostname) ? 'outlook' : undefined;
}
