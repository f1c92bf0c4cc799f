export interface SwitchRow {
  /** The channels that read and change it. Without them it has no place in the settings. */
  get?: string;
  set?: string;
  /** Its value in the `config-defaults.json` that comes with the application. A new switch needs none there. */
  shipped?: boolean | string;
  /** Its value where that file is missing, or doesn't name it. */
  fallback: boolean | string;
  /** All that it can be. Otherwise it is a yes-or-no, or any text, as `fallback` is. */
  values?: readonly string[];
  /**
   * The programs of agents read `config.json` themselves and know no other file. Where that doesn't name the switch,
   * `shipped` counts for all.
   */
  isReadByAgents?: true;
}

/**
 * The application's switches, each under its key of `config.json`. All else is made from the row: the type, the schema
 * of the file, the handlers, and `getSpellCheck` and `setSpellCheck` of the client API.
 */
export const SWITCHES = {
  notificationsEnabled: {
    get: 'notification:getEnabled',
    set: 'notification:setEnabled',
    shipped: true,
    fallback: true,
  },
  colorTheme: { get: 'theme:getColorTheme', set: 'theme:setColorTheme', shipped: 'default', fallback: 'default' },
  autoCapitalisation: {
    get: 'input:getAutoCapitalisation',
    set: 'input:setAutoCapitalisation',
    shipped: true,
    fallback: true,
  },
  sendMessageKey: {
    get: 'input:getSendMessageKey',
    set: 'input:setSendMessageKey',
    values: ['enter', 'cmd-enter'],
    shipped: 'enter',
    fallback: 'enter',
  },
  spellCheck: { get: 'input:getSpellCheck', set: 'input:setSpellCheck', shipped: false, fallback: false },
  keepAwakeWhileRunning: { get: 'power:getKeepAwake', set: 'power:setKeepAwake', shipped: false, fallback: false },
  richToolDescriptions: {
    get: 'appearance:getRichToolDescriptions',
    set: 'appearance:setRichToolDescriptions',
    shipped: true,
    fallback: true,
    isReadByAgents: true,
  },
  extendedPromptCache: {
    get: 'caching:getExtendedPromptCache',
    set: 'caching:setExtendedPromptCache',
    shipped: false,
    fallback: true,
    isReadByAgents: true,
  },
  browserToolEnabled: {
    get: 'tools:getBrowserToolEnabled',
    set: 'tools:setBrowserToolEnabled',
    shipped: true,
    fallback: true,
  },
  allowRemoteEvaluate: { shipped: true, fallback: true },
  enable1MContext: {
    get: 'caching:getEnable1mContext',
    set: 'caching:setEnable1mContext',
    fallback: true,
    isReadByAgents: true,
  },
  rtkEnabled: { get: 'rtk:getEnabled', set: 'rtk:setEnabled', fallback: false },
} as const satisfies Record<string, SwitchRow>;

type Rows = typeof SWITCHES;
export type SwitchKey = keyof Rows;

/** Those that windows read and change. */
export type ServedSwitch = { [Key in SwitchKey]: Rows[Key] extends { get: string } ? Key : never }[SwitchKey];
export const SERVED_SWITCHES = Object.entries(SWITCHES).flatMap(([key, row]) =>
  'get' in row ? [key as ServedSwitch] : [],
);

type ValueOf<Row extends SwitchRow> = Row extends { values: readonly (infer Value)[] }
  ? Value
  : Row['fallback'] extends boolean
    ? boolean
    : string;

/** What each switch can be. */
export type Switches = { -readonly [Key in SwitchKey]: ValueOf<Rows[Key]> };

/** What it is as long as no file of the user's says otherwise. */
export function defaultOf<Key extends SwitchKey>(key: Key): Switches[Key] {
  const { shipped, fallback }: SwitchRow = SWITCHES[key];
  return (shipped ?? fallback) as Switches[Key];
}

/** A hand-edited file may hold a value of another kind. */
export function isSwitchValue<Key extends SwitchKey>(key: Key, value: unknown): value is Switches[Key] {
  const { fallback, values }: SwitchRow = SWITCHES[key];
  return values ? values.some((allowed) => allowed === value) : typeof value === typeof fallback;
}
