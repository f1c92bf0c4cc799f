export type TextValue = string | number | readonly string[];

/** What a text of an engine was made from: its key in the message tables, and the values in it. */
interface TextSource {
  key: string;
  values?: Readonly<Record<string, TextValue>>;
}

/**
 * What the engine's texts in a record were made from, by their English words, for whoever shows them in another
 * language. By their words and not by field: who changes a text without knowing of this leaves no translation of what no
 * longer stands there, and a text within another finds its own.
 */
export type Said = Readonly<Record<string, TextSource>>;
