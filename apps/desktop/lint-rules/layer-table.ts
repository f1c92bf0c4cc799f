export interface Layer {
  /** Folders and files from the repository's root, files without their ending. The longest one that fits decides. */
  holds: string[];
  /** What it may import, and with that everything that those stand on. */
  standsOn: string[];
  /** Where it may take types from besides. Types leave no trace in what runs. */
  types?: string[];
}

const within = (folder: string, names: string) => names.split(/\s+/).map((name) => `${folder}/${name}`);
const shared = (names: string) => within('packages/shared/src', names);
const server = (names: string) => within('packages/server-core/src', names);
const desktop = (names: string) => within('apps/desktop/src', names);
const renderer = (names: string) => within('apps/desktop/src/renderer', names);
/** Tests can be started in a package's own folder, too. */
const testConfigs = `apps/desktop packages/bridge-mcp-server packages/core packages/messaging-gateway
  packages/messaging-whatsapp-worker packages/pi-agent-server packages/server-core packages/session-tools-core
  packages/shared packages/test-kit packages/ui`
  .split(/\s+/)
  .map((folder) => `${folder}/vitest.config`);
const components = (names: string) => within('apps/desktop/src/renderer/components', names);

/** Each is a layer of its own, so that none knows another. */
const screens = Object.fromEntries(
  components(`air automations catalog colleagues entity-lists flows kanban messaging onboarding session-list terminal
    workspace-creation`).map((folder): [string, Layer] => [folder, { holds: [folder], standsOn: ['chat'] }]),
);

/** The session engine from below, then what it serves. Each folder stands on the one before it. */
const ENGINES =
  server(`sessions sessions/records sessions/background sessions/requests sessions/sources sessions/browser
  sessions/agents sessions/turns sessions/titles sessions/branching sessions/sharing sessions/transfer
  sessions/agent-services sessions/lifecycle sessions/automations runs tasks flows air air/runs`);
const engines = Object.fromEntries(
  ENGINES.map((folder, index): [string, Layer] => [
    folder,
    { holds: [folder], standsOn: [ENGINES[index - 1] ?? 'services'] },
  ]),
);

/** Who may import whom, lowest first. A folder that stands nowhere here fails the check until it is given its place. */
export const LAYERS: Record<string, Layer> = {
  core: { holds: ['packages/core'], standsOn: [] },
  'session tools': { holds: ['packages/session-tools-core'], standsOn: ['core'] },

  ground: {
    holds: shared(
      'utils colors i18n icons docs mentions branding feature-flags subprocesses version version-installer version-manifest',
    ),
    standsOn: ['core'],
  },
  protocol: { holds: shared('protocol'), standsOn: ['ground'], types: ['agents'] },
  stores: {
    holds: shared(`config credentials workspaces sessions auth mcp sources skills labels statuses views projects
      folders catalog release-notes permissions`),
    standsOn: ['protocol', 'session tools'],
  },
  rules: {
    holds: shared('config/validators config/watcher automations tasks flows air colleagues'),
    standsOn: ['stores'],
  },
  agents: {
    holds: shared('agent interceptor interceptor-common unified-network-interceptor prompts resources'),
    standsOn: ['rules'],
  },
  'helper programs': { holds: ['packages/pi-agent-server', 'packages/bridge-mcp-server'], standsOn: ['agents'] },
  messaging: { holds: ['packages/messaging-gateway', 'packages/messaging-whatsapp-worker'], standsOn: ['rules'] },

  transport: { holds: server('transport'), standsOn: ['stores'] },
  services: { holds: server('platform domain services models'), standsOn: ['agents', 'transport'] },
  ...engines,
  triggers: { holds: server('triggers'), standsOn: server('sessions') },
  'the door of the engines': { holds: server('engines'), standsOn: [...server('air/runs'), 'triggers'] },
  handlers: { holds: server('handlers'), standsOn: ['the door of the engines'] },
  server: { holds: server('bootstrap serve main'), standsOn: ['handlers', 'messaging'] },

  routes: { holds: desktop('shared'), standsOn: ['rules'] },
  bridge: { holds: desktop('bridge transport'), standsOn: ['routes', 'transport'], types: ['agents'] },
  application: { holds: desktop('main'), standsOn: ['server', 'bridge'] },

  'shared components': { holds: ['packages/ui'], standsOn: ['rules'] },
  'window state': {
    holds: renderer('lib atoms event-processor actions'),
    standsOn: ['routes', 'shared components'],
    types: ['bridge'],
  },
  controls: { holds: renderer('components/ui'), standsOn: ['window state'] },
  hooks: { holds: renderer('context hooks'), standsOn: ['controls'] },
  'parts of screens': {
    holds: components('panel entities files info credential settings browser server-directory'),
    standsOn: ['hooks'],
  },
  chat: { holds: components('chat chat-input edit-popover'), standsOn: ['parts of screens'] },
  ...screens,
  pages: { holds: renderer('pages'), standsOn: Object.keys(screens) },
  frame: { holds: components('app-shell KeyboardShortcutsDialog air/chrome'), standsOn: ['pages'] },
  window: {
    holds: renderer('components/window App main styles browser-start without-node'),
    standsOn: ['frame'],
  },
  playground: { holds: renderer('playground'), standsOn: ['window', 'bridge'] },

  'test kit': { holds: ['packages/test-kit'], standsOn: ['server'] },
  tools: {
    holds: [
      'scripts',
      'vitest.config',
      ...testConfigs,
      ...within('apps/desktop', 'scripts e2e lint-rules vite.config'),
    ],
    standsOn: ['application', 'playground', 'helper programs', 'test kit'],
  },
};
