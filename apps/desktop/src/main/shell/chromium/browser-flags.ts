import type { PageServer } from '../page-server.ts';
import type { PageProfile, ProxyRules } from '../types.ts';
import { withoutLogin } from './proxy-login.ts';

interface BrowserFlagOptions {
  profile: PageProfile;
  profileDir: string;
  /** Shown by the first window until its page loads. Panes keep the browser's own address bar. */
  startUrl: string;
  /** The host and port where our pages are, whatever their address says. */
  servedAt: PageServer['servedAt'];
  withoutWindow?: boolean;
  visible: boolean;
  /** Chromium refuses to run as root with its sandbox. */
  asRoot: boolean;
  /** Where the first window stands. */
  firstWindow?: { x?: number; y?: number; width: number; height: number };
  /** For tests that connect to the very same windows. */
  debugPort?: string;
  proxy?: ProxyRules | null;
  /** A proxy that nothing gets past, and which knows the other one. */
  gate?: string;
}

/**
 * Not `--process-per-site`, which would save 30 MB for each further window: opening a long chat in one would hold up
 * typing in the others for up to a second, and a page that hangs or crashes would take them along.
 */
const ALWAYS = [
  '--remote-debugging-pipe',
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--disable-quic',
  // Without these a covered window answers late: its timers and its socket are slowed down.
  '--disable-backgrounding-occluded-windows',
  '--disable-renderer-backgrounding',
  // After a kill the application brings its windows back itself.
  '--hide-crash-restore-bubble',
  '--class=velto',
];

/**
 * The first page would wait for a network process to start. Only for our own pages, and only on Linux: elsewhere that
 * process has a sandbox worth waiting for.
 */
export const NETWORK_IN_PROCESS = 'NetworkServiceInProcess2';
/** A frame can then be told to take the focus only after a press in it. Older browsers pass the name over. */
const FOCUS_BY_PRESS = 'BlockingFocusWithoutUserActivation';
/** Otherwise all sandboxed frames share one process, and a script of a model that never ends stops each of them. */
const EACH_FRAME_APART = 'IsolateSandboxedIframes:grouping/per-document';

/** With it the browser compiles our scripts at every start anew, although it keeps them compiled. */
const COMPILING_ANEW = 'BackgroundResourceFetch';
/** The browser's maker is asked for the time at each start, and for models that our pages don't use. */
const SERVICES_OF_ITS_MAKER = ['NetworkTimeServiceQuerying', 'OptimizationGuideModelDownloading', 'OptimizationHints'];
/** Signs in at a site without a stop at what it sends. Sites have other ways, which they needed before. */
const SILENT_SIGN_IN = 'FedCm';
/** Brings back a page that an agent has left, with the scripts that it had left there. */
const PAGES_THAT_COME_BACK = 'BackForwardCache';

/** Of several such flags the browser reads only the last. */
function featureFlags(profile: PageProfile): string[] {
  const off =
    profile === 'app'
      ? [COMPILING_ANEW, ...SERVICES_OF_ITS_MAKER]
      : [COMPILING_ANEW, SILENT_SIGN_IN, PAGES_THAT_COME_BACK];
  return [`--disable-features=${off.join()}`, ...enabledFeatures(profile)];
}

function enabledFeatures(profile: PageProfile): string[] {
  if (profile !== 'app') return [];
  const features = [FOCUS_BY_PRESS, EACH_FRAME_APART];
  if (process.platform === 'linux') features.push(NETWORK_IN_PROCESS);
  return [`--enable-features=${features.join()}`];
}

export function browserFlags(options: BrowserFlagOptions): string[] {
  const frownedOn = [...(options.asRoot ? ['--no-sandbox'] : []), ...portFlags(options)];
  return [
    ...ALWAYS,
    // From an administrator's terminal it would start itself anew as the user, and leave our pipe behind.
    ...(process.platform === 'win32' ? ['--do-not-de-elevate'] : []),
    ...featureFlags(options.profile),
    // These two encrypt with a known key, which won't do for the cookies of sites that the user signs in to.
    ...(options.profile !== 'app' && options.visible ? [] : ['--password-store=basic', '--use-mock-keychain']),
    `--user-data-dir=${options.profileDir}`,
    ...frownedOn,
    // Otherwise a bar over each window warns of them.
    ...(frownedOn.length > 0 ? ['--test-type'] : []),
    ...(options.visible ? [] : ['--headless=new']),
    ...placeFlags(options.firstWindow),
    ...(options.debugPort === undefined ? [] : [`--remote-debugging-port=${options.debugPort}`]),
    ...(options.gate ? gateFlags(options.gate, options.startUrl) : proxyFlags(options.proxy)),
    startFlag(options),
  ];
}

/** Tells the two browsers apart when both start. */
export const startAddress = (startUrl: string, profile: PageProfile): string => `${startUrl}?${profile}`;

function startFlag({ profile, startUrl, withoutWindow }: BrowserFlagOptions): string {
  if (profile === 'app') return `--app=${startUrl}`;
  return withoutWindow ? '--no-startup-window' : startUrl;
}

function placeFlags(place: BrowserFlagOptions['firstWindow']): string[] {
  const { x, y, width = 1400, height = 900 } = place ?? {};
  const position = x === undefined || y === undefined ? [] : [`--window-position=${x},${y}`];
  return [`--window-size=${width},${height}`, ...position];
}

/**
 * Another program may hold the port in our pages' address. The address must stay, since all that they have stored hangs
 * on it, and that program must not get our windows.
 */
function portFlags({ startUrl, servedAt }: BrowserFlagOptions): string[] {
  const host = URL.parse(startUrl)?.host;
  return !host || host === servedAt ? [] : [`--host-resolver-rules=MAP ${host} ${servedAt}`];
}

/** In the browser's list a domain covers only itself; for our own requests it covers what lies below it. */
function withSubdomains(entry: string): string[] {
  const domain = /^\.?([\w.-]*[a-z][\w.-]*(:\d+)?)$/i.exec(entry)?.[1];
  return domain ? [domain, `*.${domain}`] : [entry];
}

/** By itself the browser asks no proxy for this machine. Only our built pages, which hold nothing, stay open. */
const gateFlags = (gate: string, startUrl: string): string[] => [
  `--proxy-server=${gate}`,
  `--proxy-bypass-list=<-loopback>;${URL.parse(startUrl)?.host}`,
  // Calls between browsers would look for a way of their own.
  '--force-webrtc-ip-handling-policy=disable_non_proxied_udp',
  '--webrtc-ip-handling-policy=disable_non_proxied_udp',
];

function proxyFlags(proxy: ProxyRules | null | undefined): string[] {
  const servers = [
    proxy?.httpProxy && `http=${withoutLogin(proxy.httpProxy)}`,
    proxy?.httpsProxy && `https=${withoutLogin(proxy.httpsProxy)}`,
  ].filter(Boolean);
  if (servers.length === 0) return [];
  const bypass = proxy?.noProxy?.length
    ? [`--proxy-bypass-list=${proxy.noProxy.flatMap(withSubdomains).join(';')}`]
    : [];
  return [`--proxy-server=${servers.join(';')}`, ...bypass];
}
