/**
 * Holds the wire strings for sources, permissions, skills, colleagues, browser panes, terminals
 * and voice, along with the catalog and icons. A group's key is not always the prefix of its
 * strings: `browserPane` holds 'browser-pane:create', so code that cuts a string at its colon does
 * not get the key. The signatures are spread over several contracts: those of `colleagues` stand
 * in `CanvasContract`, those of `terminal` and `voice` in `ApplicationContract`. The pushes differ
 * in what they bring, too: sources and skills come as whole lists, 'colleagues:changed' names only
 * the workspace, and 'permissions:defaultsChanged' carries nothing.
 */
export const TOOL_CHANNELS = {
  sources: {
    GET: 'sources:get',
    CREATE: 'sources:create',
    DELETE: 'sources:delete',
    RENAME: 'sources:rename',
    START_OAUTH: 'sources:startOAuth',
    SAVE_CREDENTIALS: 'sources:saveCredentials',
    SAVE_ENV_SECRETS: 'sources:saveEnvSecrets',
    GET_PERMISSIONS: 'sources:getPermissions',
    GET_MCP_TOOLS: 'sources:getMcpTools',
    SET_COST: 'sources:setCost',
    GET_PROBLEMS: 'sources:getProblems',
    BROWSER_SIGN_IN: 'sources:browserSignIn',
    // pushed
    CHANGED: 'sources:changed',
  },
  permissions: {
    GET_DEFAULTS: 'permissions:getDefaults',
    SET_DENIED: 'permissions:setDenied',
    // pushed
    DEFAULTS_CHANGED: 'permissions:defaultsChanged',
  },
  oauth: {
    START: 'oauth:start',
    COMPLETE: 'oauth:complete',
    CANCEL: 'oauth:cancel',
    REVOKE: 'oauth:revoke',
  },
  skills: {
    GET: 'skills:get',
    GET_FILES: 'skills:getFiles',
    CREATE: 'skills:create',
    DELETE: 'skills:delete',
    RENAME: 'skills:rename',
    OPEN_EDITOR: 'skills:openEditor',
    OPEN_FINDER: 'skills:openFinder',
    // pushed
    CHANGED: 'skills:changed',
  },
  colleagues: {
    LIST: 'colleagues:list',
    GET: 'colleagues:get',
    CREATE: 'colleagues:create',
    UPDATE: 'colleagues:update',
    DELETE: 'colleagues:delete',
    SET_AVATAR: 'colleagues:setAvatar',
    START_CHAT: 'colleagues:startChat',
    // pushed
    CHANGED: 'colleagues:changed',
  },
  catalog: {
    GET: 'catalog:get',
    REFRESH: 'catalog:refresh',
  },
  logo: {
    GET_URL: 'logo:getUrl',
  },
  toolIcons: {
    GET_MAPPINGS: 'toolIcons:getMappings',
  },
  browserPane: {
    CREATE: 'browser-pane:create',
    DESTROY: 'browser-pane:destroy',
    LIST: 'browser-pane:list',
    NAVIGATE: 'browser-pane:navigate',
    GO_BACK: 'browser-pane:goBack',
    GO_FORWARD: 'browser-pane:goForward',
    RELOAD: 'browser-pane:reload',
    STOP: 'browser-pane:stop',
    FOCUS: 'browser-pane:focus',
    LAUNCH: 'browser-pane:launch',
    SNAPSHOT: 'browser-pane:snapshot',
    CLICK: 'browser-pane:click',
    FILL: 'browser-pane:fill',
    SELECT: 'browser-pane:select',
    SCREENSHOT: 'browser-pane:screenshot',
    EVALUATE: 'browser-pane:evaluate',
    SCROLL: 'browser-pane:scroll',
    // pushed
    STATE_CHANGED: 'browser-pane:stateChanged',
    REMOVED: 'browser-pane:removed',
    INTERACTED: 'browser-pane:interacted',
  },
  terminal: {
    CREATE: 'terminal:create',
    WRITE: 'terminal:write',
    RESIZE: 'terminal:resize',
    IS_BUSY: 'terminal:isBusy',
    KILL: 'terminal:kill',
    // pushed
    DATA: 'terminal:data',
    EXIT: 'terminal:exit',
  },
  voice: {
    TRANSCRIBE: 'voice:transcribe',
  },
} as const;
