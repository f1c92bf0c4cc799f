import type { Nodes, Root } from 'mdast';
import type { Code, Construct, Effects, Extension } from 'micromark-util-types';
import { isTooHardToTypeset } from './parse-cost.ts';

/** A step is about the time in which the parser reads one character. Ordinary text takes under ten for each. */
const STEPS_PER_CHARACTER = 60;
const STEPS_FOR_ANY_BLOCK = 4000;
/** Or a dear block would only have to be padded. */
const MOST_STEPS = 3_000_000;
const STEPS_PER_CELL = 50;
/** Each is an element of the page, or more. */
const MOST_NODES = 20_000;
/** The parser joins the words of a paragraph again one by one. */
const LONGEST_BLOCK = 200_000;
/** Where an item, a quote, a heading or a definition ends, the parser copies all that it has of the block. */
const LINE_PAIRS_PER_STEP = 2;
/** A mark looks back through its whole paragraph for its partner. */
const LOOKS_PER_STEP = 20;

const MARKS = new Set<Code>(Array.from('*_~]', (mark) => mark.codePointAt(0)!));
const PRINTABLE = Array.from({ length: 94 }, (_, index) => index + 33);
/** Nothing becomes an element without one of these, and what they become is counted only when all is parsed. */
const MAY_BE_NODE = /[\n|<[`*_~$:@]/g;
const NESTING = /^(?:[ \t>]|(?:[-+*]|\d{1,9}[.)])(?=\s))+|^[=[-]/gm;

class OverBudget extends Error {}

class Budget {
  #left: number;
  readonly #taken = new WeakMap<Effects, { characters: number }>();

  constructor(text: string) {
    this.#left = Math.min(STEPS_FOR_ANY_BLOCK + STEPS_PER_CHARACTER * text.length, MOST_STEPS);
  }

  spend(steps: number): void {
    this.#left -= steps;
    if (this.#left < 0) throw new OverBudget();
  }

  /** Counts all that the reader of one paragraph takes, also what it gives back and reads again. */
  watch(reader: Effects): void {
    if (this.#taken.has(reader)) return;
    const taken = { characters: 0 };
    this.#taken.set(reader, taken);
    const { consume } = reader;
    reader.consume = (code) => {
      taken.characters++;
      this.spend(1);
      return consume(code);
    };
  }

  lookBack(reader: Effects): void {
    this.spend((this.#taken.get(reader)?.characters ?? 0) / LOOKS_PER_STEP);
  }
}

/** The meter changes nothing, and is only asked where some other syntax may begin. */
function createMeter(budget: () => Budget): Extension {
  const atSyntax: Construct = {
    previous: () => false,
    tokenize: (reader, _ok, nok) => (code) => {
      budget().watch(reader);
      if (MARKS.has(code)) budget().lookBack(reader);
      return nok(code);
    },
  };
  const atPair: Pick<Construct, 'resolveAll'> = {
    // What stands between two marks is worked through anew for every pair around it.
    resolveAll(events) {
      budget().spend(events.length + (events.length / LOOKS_PER_STEP) ** 2);
      return events;
    },
  };
  return { text: Object.fromEntries(PRINTABLE.map((code) => [code, atSyntax])), insideSpan: { null: [atPair] } };
}

function* nodesOf(root: Root): Generator<Nodes> {
  const open: Nodes[] = [root];
  for (let node = open.pop(); node; node = open.pop()) {
    yield node;
    if ('children' in node) for (const child of node.children) open.push(child);
  }
}

const isFormula = (node: Nodes) => /math/i.test(node.type) || (node.type === 'code' && node.lang === 'math');

function chargeForNesting(source: string, budget: Budget): void {
  let ends = 0;
  for (const { 0: prefix, index } of source.matchAll(NESTING)) {
    const opened = prefix.match(/[-+*>=[]|\d[.)]/g)?.length;
    ends += opened ?? Number(/[=[-]/.test(source[index + prefix.length] ?? ''));
    budget.spend(prefix.length ** 2);
  }
  budget.spend(ends ** 2 / LINE_PAIRS_PER_STEP);
}

/** What grows after parsing: short rows are filled up, a reference becomes its address, a macro its body. */
function chargeForGrowth(root: Root, budget: Budget): void {
  let [nodes, references, longestAddress, formulas] = [0, 0, 0, ''];
  for (const node of nodesOf(root)) {
    nodes++;
    if (node.type === 'table') budget.spend(node.children.length * (node.align?.length ?? 0) * STEPS_PER_CELL);
    else if (node.type.endsWith('Reference')) references++;
    else if (node.type === 'definition') longestAddress = Math.max(longestAddress, node.url.length);
    else if (isFormula(node) && 'value' in node) formulas += `${node.value}\n`;
  }
  if (nodes > MOST_NODES || isTooHardToTypeset(formulas)) budget.spend(Infinity);
  budget.spend((references * longestAddress) / 10);
}

interface Processor {
  parser: (text: string, file: unknown) => Root;
  data(): { micromarkExtensions?: Extension[] };
}

/**
 * A plugin by which a block may cost only so much for each of its characters; a dearer one is shown as its source.
 * The parser itself is metered, since whatever guesses at a text's structure from outside can be misled.
 */
export function withinBudget(this: unknown): undefined {
  const processor = this as Processor;
  const parse = processor.parser;
  let budget: Budget;
  (processor.data().micromarkExtensions ??= []).push(createMeter(() => budget));
  processor.parser = (source, file) => {
    budget = new Budget(source);
    try {
      const isTooMuch = source.length > LONGEST_BLOCK || (source.match(MAY_BE_NODE)?.length ?? 0) > MOST_NODES;
      if (isTooMuch) budget.spend(Infinity);
      chargeForNesting(source, budget);
      const root = parse(source, file);
      chargeForGrowth(root, budget);
      return root;
    } catch (error) {
      if (!(error instanceof OverBudget)) throw error;
      return { type: 'root', children: [{ type: 'code', value: source }] };
    }
  };
}
