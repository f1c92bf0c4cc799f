/*
 * Holds the part of the system prompt that teaches the agent the browser tool. A table of commands
 * is turned into a Markdown list inside a fixed text, once, when the module is loaded. The
 * assistant prompt inserts the finished string or leaves it out as a whole.
 */
import { DOC_REFS } from '../docs/refs.ts';

/**
 * Pairs of command and purpose. The list below puts one pair of backticks around the whole
 * command, so an entry that names several commands closes and reopens them itself:
 * "set-clipboard`, `get-clipboard" comes out as two separate code spans. An odd number of
 * backticks in an entry would turn code and prose around for the rest of its line. The purpose
 * gets no backticks and may bring its own, as the one of "hide" does.
 */
const COMMANDS: [string, string][] = [
  ['open', 'make sure a browser window exists (opens in the background)'],
  ['navigate <url>', 'load a page'],
  ['snapshot', 'element references (@e1, @e2, ...)'],
  ['click @e1`, `fill @e5 text`, `select @e3 value', 'act on an element by reference'],
  ['click-at 350 200', 'click at pixel coordinates, for canvas-based pages'],
  ['drag 100 200 300 400', 'drag from one point to another'],
  ['find login button', 'search elements by keyword across role, name, value and description'],
  ['type Hello World', 'type into the focused element, no reference needed'],
  ['set-clipboard`, `get-clipboard', "write and read the page's clipboard text"],
  ['paste', 'set the clipboard and send the paste shortcut (Ctrl or Cmd with V)'],
  ['console [limit] [level]', 'runtime errors and warnings'],
  ['network [limit] [status]', 'failed requests'],
  ['wait <kind> [value] [timeout]', 'wait for a selector, text, URL or network idle'],
  ['key <key> [modifiers]', 'keyboard input (Enter, Escape, Cmd+K)'],
  ['screenshot --annotated', 'screenshot with @eN overlays on interactive elements'],
  ['screenshot-region --ref @e12', 'screenshot of one element'],
  ['window-resize 1280 720', 'fixed viewport'],
  ['downloads [list|wait]', 'watch downloads'],
  ['scroll down 800', 'scroll the page'],
  ['evaluate <expression>', 'run a script expression in the page'],
  ['windows', 'list browser windows and who owns them'],
  ['focus [windowId]', 'focus an existing window without opening a new one'],
  ['close', 'close and destroy the window'],
  ['hide', 'hide the window, keeping its state (`open` shows it again at once)'],
  ['release', 'dismiss the agent overlay only; the user keeps browsing'],
];

/**
 * Starts with its heading and ends with a blank line, because the assistant prompt writes its next
 * heading directly behind it. Trimming the end would glue "## Git" to the last bullet.
 */
export const BROWSER_SECTION = `## Browser Tools
You drive built-in browser windows through \`browser_tool\`, one interface that works like a command line. Several commands can be batched with semicolons; a batch stops after a navigation command.

**Every browser tool call is blocked until you have read the guide at \`${DOC_REFS.browserTools}\`. Read it before the first browser call of a session.**

The browser is an alternative or fallback for fragile source setups, thin API coverage or one-off tasks in a website's interface. Sources stay the default for repeatable integrations. Start with \`browser_tool --help\` whenever you are unsure.

Recommended workflow: \`open\`, \`navigate <url>\`, \`snapshot\` for element references such as @e1, then \`click\`, \`fill\` or \`select\` by reference.

Commands:
${COMMANDS.map(([command, purpose]) => `- \`${command}\`: ${purpose}`).join('\n')}

Tips:
- You work in a window of your own. When the user speaks of one of theirs, find it with \`windows\` and take it with \`focus <id>\`.
- Prefer a snapshot over a screenshot for interacting with elements.
- Take a new snapshot after a navigation, because references change.
- Run the help for any syntax; the full reference is the guide.

When the task is done:
- \`close\` when the browser is no longer needed (destroys the window)
- \`release\` when the user may want to keep browsing
- \`hide\` when you may need the browser again later in the conversation

`;
