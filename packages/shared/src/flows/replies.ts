/*
 * Tells an agent in what form to give the outputs of a step, and reads them back from its reply.
 * The reader looks for a piece of JSON in the reply, parses it and has the declared fields typed;
 * the outcome is either the values or a failure. The answer of a judge is read apart from this,
 * with one result for each criterion.
 */
import { type EngineText, reasonOf, say } from '../i18n/say.ts';
import { ownValue, type Values } from '../tasks/refs.ts';
import { tryParseJson } from '../utils/try-parse-json.ts';
import { isRecord } from '../utils/is-record.ts';
import type { AcceptanceResult } from './run-log.ts';
import type { StepOutput } from './spec.ts';
import { typeValues } from './values.ts';

/** The failure is read by the agent at its next attempt. */
type ContractReading = { ok: true; params: Values } | { ok: false; failure: EngineText };

/**
 * A number `n` described as "Count" gives `"n": <number>   // Count`. The line shows a shape and
 * is not itself valid JSON.
 */
function fieldLine({ name, type, enum: choices = [], description }: StepOutput): string {
  const shape = type === 'enum' ? `one of ${JSON.stringify(choices)}` : `<${type}>`;
  return `  ${JSON.stringify(name)}: ${shape}${description ? `   // ${description}` : ''}`;
}

export function outputContractPreamble(outputs: readonly StepOutput[]): string {
  if (outputs.length === 0) return '';
  return [
    'End your reply with a fenced JSON block, on its own lines, in exactly this shape:',
    '',
    '```json',
    '{',
    ...outputs.map(fieldLine),
    '}',
    '```',
    '',
    'Include every field. Use null only for a field that you genuinely could not determine.',
    "Anything you write before the block is kept as this step's text output,",
    'so your reasoning belongs there and not inside the JSON.',
    '',
  ].join('\n');
}

/** Only at the end of a line: a text in the JSON can hold fences too, and has no line breaks. */
const FENCE = /```([\w+-]*)[^\S\n]*$/gm;

/** The last fenced block, else the last balanced object. */
export function extractJsonCandidate(reply: string): string | undefined {
  // An empty block is falsy as well, so the search for an object still gets its turn.
  return lastBlock(reply)?.trim() || lastObject(reply);
}

/** Blocks of other languages are passed over whole, or their ends would be taken for the start of one. */
function lastBlock(reply: string): string | undefined {
  let open: RegExpExecArray | undefined;
  let last: string | undefined;
  for (const fence of reply.matchAll(FENCE)) {
    // A fence with a language starts a block even while another is open, which drops the unclosed
    // one. A bare fence closes the open block, or starts one if there is none.
    if (!open || fence[1]) {
      open = fence;
      continue;
    }
    if (/^(?:json)?$/i.test(open[1]!)) last = reply.slice(open.index + open[0].length, fence.index);
    open = undefined;
  }
  return last;
}

/**
 * Walks back from the last closing brace until the braces balance, so prose before and after the
 * object is left out. Undefined if they never do.
 */
function lastObject(text: string): string | undefined {
  const end = text.lastIndexOf('}');
  let depth = 0;
  let isInString = false;
  for (let at = end; at >= 0; at--) {
    // An escaped quote inside a string leaves the walk inside it. In `{"t": "a\"}", "n": 4}` the
    // inner brace is therefore not counted.
    if (text[at] === '"') isInString = !isInString || isEscaped(text, at);
    else if (isInString) continue;
    else if (text[at] === '}') depth++;
    else if (text[at] === '{' && --depth === 0) return text.slice(at, end + 1);
  }
  return undefined;
}

/**
 * An odd run of backslashes escapes the quote. After two, the quote is real, as they are one
 * escaped backslash.
 */
function isEscaped(text: string, at: number): boolean {
  let backslashes = 0;
  while (text[at - backslashes - 1] === '\\') backslashes++;
  return backslashes % 2 === 1;
}

export function readOutputContract(reply: string, outputs: readonly StepOutput[]): ContractReading {
  const fail = (failure: EngineText): ContractReading => ({ ok: false, failure });
  if (outputs.length === 0) return { ok: true, params: {} };
  const candidate = extractJsonCandidate(reply);
  if (!candidate) return fail(say('engine.runs.noJson'));
  let parsed: unknown;
  try {
    parsed = JSON.parse(candidate);
  } catch (error) {
    return fail(say('engine.runs.badJson', { reason: reasonOf(error) }));
  }
  if (!isRecord(parsed)) return fail(say('engine.runs.noJson'));
  // Problems are gathered over all fields, so the next attempt can mend them together. A null and
  // an absent field get different words.
  const { values, problems } = typeValues(
    outputs,
    ({ name }) => ownValue(parsed, name),
    ({ name }, value) =>
      value === null ? say('engine.values.requiredNull', { name }) : say('engine.values.requiredMissing', { name }),
  );
  return problems.length > 0 ? fail(say('engine.runs.contract', { problems })) : { ok: true, params: values };
}

/** One result for each criterion, in the words of its author; undefined for any other answer. */
export function parseAcceptance(
  answer: string | undefined,
  criteria: readonly string[],
): AcceptanceResult[] | undefined {
  const parsed = answer && tryParseJson(answer.slice(answer.indexOf('{'), answer.lastIndexOf('}') + 1));
  const results: unknown = isRecord(parsed) && parsed.results;
  // Results are matched to criteria by position, so with another count nobody could tell which
  // belongs where.
  if (!Array.isArray(results) || results.length !== criteria.length) return undefined;
  return criteria.map((criterion, index) => {
    const entry: Values = isRecord(results[index]) ? results[index] : {};
    // Rounded before the range is checked: 0.5 becomes 1 and is kept, 100.5 becomes 101 and is
    // dropped. The 0 stands for no score.
    const score = typeof entry.score === 'number' ? Math.round(entry.score) : 0;
    const note = typeof entry.note === 'string' ? entry.note.trim() : '';
    return { criterion, met: entry.met === true, ...(score >= 1 && score <= 100 && { score }), ...(note && { note }) };
  });
}
