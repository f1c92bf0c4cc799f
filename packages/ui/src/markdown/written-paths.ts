import type { Extension as TreeExtension } from 'mdast-util-from-markdown';
import { labelEnd } from 'micromark-core-commonmark';
import type { Construct, Effects, Extension, State, TokenizeContext } from 'micromark-util-types';

/** With a place to start from, or an extension. Other words in brackets are a remark. */
const PATH = /^(?:~|\.{1,2}|[A-Za-z]:)?[\\/][^\s\\/]|\.[A-Za-z]\w{0,7}(?:[:#][\w:-]+)?$/;
const WINDOWS_PATH = /^[A-Za-z]:\\/;

/** There the brackets belong to code without a fence, as in `handlers[type](event, node.value)`. */
function isBehindWord({ events, _labelStarts, sliceSerialize }: TokenizeContext): boolean {
  const label = _labelStarts?.at(-1);
  const [, before] = events[events.findLastIndex(([step, token]) => step === 'enter' && token === label) - 1] ?? [];
  return before !== undefined && /\w$/.test(sliceSerialize(before));
}

const pathWithBlanks: Construct = {
  tokenize(effects, ok, nok) {
    let openBrackets = 0;
    const read: State = (code) => {
      if (code === null || code < 0) return nok(code);
      if (code === 40) openBrackets++;
      if (code !== 41 || openBrackets-- > 0) {
        effects.consume(code);
        return read;
      }
      effects.exit('chunkString');
      const path = this.sliceSerialize(effects.exit('resourceDestinationString'));
      if (!PATH.test(path) || isBehindWord(this)) return nok(code);
      effects.enter('resourceMarker');
      effects.consume(code);
      effects.exit('resourceMarker');
      effects.exit('resource');
      return ok;
    };
    return (code) => {
      if (code !== 40) return nok(code);
      effects.enter('resource');
      effects.consume(code);
      effects.enter('resourceDestinationString');
      effects.enter('chunkString', { contentType: 'string' });
      return read;
    };
  },
};

/**
 * The library's own, which then looks for such a path where it finds no other target. It stands in the place of the
 * original, under another name than the one that is switched off below: a construct that finds no target uses up the
 * opening bracket, and a second one beside it would take the next bracket further out.
 */
const linkEnd: Construct = {
  ...labelEnd,
  name: 'linkEnd',
  tokenize(effects, ok, nok) {
    const attempt: Effects['attempt'] = (target, ...next) =>
      effects.attempt([target as Construct, pathWithBlanks], ...next);
    return labelEnd.tokenize.call(this, { ...effects, attempt }, ok, nok);
  },
};

const targetAsWritten: TreeExtension = {
  exit: {
    resourceDestinationString(token) {
      const read = this.resume();
      const written = this.sliceSerialize(token);
      (this.stack.at(-1) as { url: string }).url = WINDOWS_PATH.test(written) ? written : read;
    },
  },
};

interface Processor {
  data(): { micromarkExtensions?: Extension[]; fromMarkdownExtensions?: TreeExtension[] };
}

/**
 * A plugin for links to paths as agents write them. To Markdown a target with blanks is none without angle brackets,
 * and the backslash in "C:\Users\.velto" only marks the dot.
 */
export function readWrittenPaths(this: unknown): undefined {
  const data = (this as Processor).data();
  (data.micromarkExtensions ??= []).push({ text: { 93: linkEnd }, disable: { null: ['labelEnd'] } });
  (data.fromMarkdownExtensions ??= []).push(targetAsWritten);
}
