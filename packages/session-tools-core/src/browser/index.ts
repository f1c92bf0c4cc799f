/*
 * Runs browser_tool commands, given as a string that may hold a batch or as an array of words for
 * one command. A string is split at its semicolons and cut into words, then each command is looked
 * up by its first word and run through askingAboutSends, which handles what the page would send
 * meanwhile. Commands run strictly one after another, and their results are merged into one.
 */
import type { BrowserPaneFns } from '../browser-pane-fns.ts';
import { getBrowserToolHelp } from './help.ts';
import { splitBatchCommands, tokenizeCommand } from './parse.ts';
import { reportWithoutHint } from './report.ts';
import type { BrowserCommandResult, BrowserRuntimeContext, Verb } from './types.ts';
import { askingAboutSends } from './sends.ts';
import { CAPTURE_VERBS } from './verbs/capture.ts';
import { INPUT_VERBS, pressKey } from './verbs/input.ts';
import { NAVIGATION_VERBS } from './verbs/navigation.ts';
import { READING_VERBS } from './verbs/reading.ts';
import { select } from './verbs/select.ts';
import { WINDOW_VERBS } from './verbs/windows.ts';

export { BROWSER_RELEASE_HINT, BROWSER_TOOL_DESCRIPTION } from './help.ts';
export type { BrowserCommandResult, BrowserRuntimeContext } from './types.ts';

interface Setting {
  fns: BrowserPaneFns;
  context?: BrowserRuntimeContext;
}

/**
 * A Map finds only what was put in, whereas a plain object would also answer to inherited names
 * such as "constructor". If two groups shared a verb, the later one would win.
 */
const VERBS: ReadonlyMap<string, Verb> = new Map(
  Object.entries({ ...WINDOW_VERBS, ...NAVIGATION_VERBS, ...READING_VERBS, ...INPUT_VERBS, ...CAPTURE_VERBS, select }),
);
/**
 * The empty verb comes from input such as [""]; an empty string or array fails earlier with
 * "Missing command".
 */
const HELP_VERBS = ['', '--help', '-h', 'help'];
const verbOf = (words: string[]) => words[0]?.toLowerCase() ?? '';

function executeSingleCommand(words: string[], setting: Setting): Promise<BrowserCommandResult> {
  const verb = verbOf(words);
  if (HELP_VERBS.includes(verb)) return Promise.resolve(reportWithoutHint(getBrowserToolHelp()));
  const run = VERBS.get(verb);
  if (!run) throw new Error(`Unknown browser_tool command "${verb}". Use "--help" to see supported commands.`);
  const act = () => run({ ...setting, args: words.slice(1) });
  // What was typed stands in its field already.
  const again = verb === 'type' ? () => pressKey({ ...setting, args: ['Enter'] }) : act;
  return askingAboutSends(verb, setting, act, again);
}

/** Runs one command or a batch; throws at the first that fails. */
export async function executeBrowserToolCommand({
  command,
  ...setting
}: Setting & { command: string | string[] }): Promise<BrowserCommandResult> {
  const commands = typeof command === 'string' ? splitBatchCommands(command).map(tokenizeCommand) : [command];
  if (!commands[0]?.length) throw new Error('Missing command. Use "--help" to see supported browser_tool commands.');
  const results: BrowserCommandResult[] = [];
  for (const words of commands) {
    results.push(await executeSingleCommand(words, setting));
    const verb = verbOf(words);
    if (!Object.hasOwn(NAVIGATION_VERBS, verb) || words === commands.at(-1)) continue;
    results.push(
      reportWithoutHint(`(stopped batch after "${verb}" — page may have changed, re-snapshot before continuing)`),
    );
    break;
  }
  // One result that wants the hint is enough to ask for it, and of several screenshots only the
  // last is returned.
  return {
    output: results.map(({ output }) => output).join('\n'),
    appendReleaseHint: results.some(({ appendReleaseHint }) => appendReleaseHint),
    image: results.findLast(({ image }) => image)?.image,
  };
}
