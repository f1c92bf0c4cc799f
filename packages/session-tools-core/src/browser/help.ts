/**
 * Holds the texts that tell an agent how to use browser_tool: the tool description, a longer help
 * with usage lines, and a hint about closing or releasing the window. One table of examples feeds
 * both the description and the help, so an edit to an entry shows up in both. index.ts answers the
 * help verbs with the long text and re-exports the other two. A doubled backslash in an entry
 * reaches the reader as a single one, so the paste example shows a backslash and a "t", which
 * parse.ts decodes into a tab.
 */
const EXAMPLES: [example: string, note?: string][] = [
  ['--help'],
  ['open'],
  ['navigate https://example.com'],
  ['snapshot'],
  ['find login button', 'search elements by keyword'],
  ['click @e12'],
  ['click-at 350 200', 'click at pixel coordinates (for canvas elements)'],
  ['drag 100 200 300 400', 'drag from (100,200) to (300,400)'],
  ['fill @e5 user@example.com'],
  ['type Hello World', 'type into currently focused element (no ref needed)'],
  ['select @e3 optionValue'],
  ['select @e75 CNAME --assert-text Target --timeout 3000'],
  ['set-clipboard Name\\tAge\\nAlice\\t30', 'write text to clipboard'],
  ['get-clipboard', 'read clipboard text content'],
  ['paste Name\\tAge\\nAlice\\t30', 'set clipboard and trigger Ctrl/Cmd+V'],
  ['upload @e3 /path/to/file.pdf', 'attach local file(s) to a file input'],
  ['scroll down 800'],
  ['evaluate document.title'],
  ['console 50 error'],
  ['screenshot', 'raw screenshot'],
  ['screenshot --annotated', 'screenshot with @eN labels overlaid on interactive elements'],
  ['screenshot-region 100 200 640 480'],
  ['screenshot-region --ref @e12 --padding 8'],
  ['screenshot-region --selector div[data-testid="chart"]'],
  ['window-resize 1440 900'],
  ['network 50 failed'],
  ['wait network-idle 8000'],
  ['key Enter'],
  ['key k meta'],
  ['downloads wait 15000'],
  ['focus [windowId]', 'focus existing browser window (no new window)'],
  ['windows', 'list current browser windows and ownership state'],
  ['release [windowId|all]', 'dismiss the agent control overlay when done'],
  ['close [windowId]', 'close and destroy the browser window'],
  ['hide [windowId]', 'hide the window while preserving state'],
];

/**
 * The note is optional: "snapshot" becomes a bullet with the command alone, while "screenshot"
 * gets a dash and "raw screenshot" behind it. The list must be built above the description, which
 * reads it while the module loads.
 */
const EXAMPLE_LIST = EXAMPLES.map(([example, note]) => `- \`${example}\`${note ? ` — ${note}` : ''}`).join('\n');

/**
 * The batching and array rules told here are carried out by index.ts and parse.ts, so a change of
 * behaviour there needs a change of wording here.
 */
export const BROWSER_TOOL_DESCRIPTION = `Run browser actions using a CLI-like command (string or array input).

All browser interactions use this single tool with strict validation and actionable feedback.
String mode supports batching with semicolons: \`fill @e1 value; fill @e2 value; click @e3\`
Batch stops after navigation commands (click, navigate, back, forward) since page state may change.

Array mode bypasses string parsing and preserves raw arguments exactly (recommended for semicolons, tabs, and newlines):
- \`["evaluate", "var x = 1; var y = 2; x + y"]\`
- \`["paste", "Name\\tAge\\nAlice\\t30"]\`

Examples:
${EXAMPLE_LIST}`;

/**
 * Starts with two newlines, so that it stands apart when put straight behind a command's output.
 * The appendReleaseHint flag of a result says whether it is wanted.
 */
export const BROWSER_RELEASE_HINT =
  '\n\nWhen you are done using the browser, call browser_tool with command "close" to close the window entirely, or "release" to dismiss the overlay and let the user continue browsing.';

/**
 * The usage lines are written by hand and nothing compares them with the verb map in index.ts, so
 * a new verb or option has to be entered here too.
 */
export const getBrowserToolHelp = (): string => `browser_tool commands:
  open [--foreground|-f]
  navigate <url>
  back
  forward
  snapshot
  find <query>
  click <ref> [none|navigation|network-idle] [timeoutMs]
  click-at <x> <y>
  drag <x1> <y1> <x2> <y2>
  fill <ref> <value>
  type <text>
  select <ref> <value> [--assert-text <text>] [--assert-value <value>] [--timeout <ms>]
  upload <ref> <path> [<path> ...]
  set-clipboard <text>
  get-clipboard
  paste <text>
  key <key> [shift|control|alt|meta ...]
  scroll <up|down|left|right> [amount]
  evaluate <expression>
  screenshot [--annotated] [--png]
  screenshot-region <x> <y> <width> <height> | --ref <ref> | --selector <css> [--padding <n>] [--png]
  console [limit] [log|info|warn|error]
  network [limit] [failed|2xx|3xx|4xx|5xx]
  wait <selector|text|url> <value> [timeoutMs] | wait network-idle [timeoutMs]
  downloads [list|wait] [timeoutMs]
  window-resize <width> <height>
  windows
  focus [windowId]
  release [windowId|all]
  close [windowId]
  hide [windowId]

Examples:
${EXAMPLE_LIST}`;
