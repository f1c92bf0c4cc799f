/*
 * Reads the text of slides, their notes and comments from the binary records of an old
 * presentation. Presentation first follows the chain of saves to learn where each numbered part
 * lies, then slidesOf pairs each slide with its pieces of the outline. textOf joins what a slide
 * holds itself with the pieces it refers to. Nearly all of this rests on walk, which flattens
 * nested records in their order, so that what follows a record can be assigned to it.
 */
import { engineError } from '@velto/shared/i18n/say';
import type { Compound } from './compound.ts';

const TYPE = {
  document: 0x3e8,
  slideStart: 0x3ef,
  /** Names a slide, or the notes of one; its outline follows. */
  place: 0x3f3,
  outline: 0xff0,
  outlineReference: 0xf9e,
  textStart: 0xf9f,
  wideText: 0xfa0,
  narrowText: 0xfa8,
  edit: 0xff5,
  /** What newer versions have added. */
  more: 0x138b,
  comment: 0x2ee0,
  string: 0xfba,
  places: 0x1772,
};
/** Stands for the number of a slide or its date. */
const FILLED_IN = '*';
const LISTS = { slides: 0, notes: 2 };
/**
 * Two bytes of flags and instance, two of type, four for the length of the body.
 */
const HEAD = 8;
const IS_LOCKED = 0xf3d1c4df;
const MOST_EDITS = 1000;

interface Item {
  type: number;
  instance: number;
  body: Buffer;
}

/** A record, and those within it, from the outside in. */
function* walk(bytes: Buffer): Generator<Item> {
  // Each step moves on by at least the head, so empty records cannot stall it. A body said to be
  // longer than the bytes is cut at their end.
  for (let at = 0; at + HEAD <= bytes.length;) {
    const kind = bytes.readUInt16LE(at);
    const end = at + HEAD + bytes.readUInt32LE(at + 4);
    const body = bytes.subarray(at + HEAD, end);
    const type = bytes.readUInt16LE(at + 2);
    yield { type, instance: kind >> 4, body };
    // Four low bits all set mark a record that holds others. Additions are entered whatever their
    // bits say.
    const isContainer = (kind & 0xf) === 0xf || type === TYPE.more;
    if (isContainer) yield* walk(body);
    at = end;
  }
}

/**
 * Gives undefined for a record that is no text, but '' for an empty text; slidesOf relies on the
 * difference.
 */
function readText({ type, body }: Item): string | undefined {
  const isText = type === TYPE.wideText || type === TYPE.narrowText;
  return isText ? body.toString(type === TYPE.wideText ? 'utf16le' : 'latin1').replaceAll(/[\r\v]/g, '\n') : undefined;
}

function readComment({ body }: Item): string {
  const strings = Array.from(walk(body)).filter(({ type }) => type === TYPE.string);
  const textOf = (wanted: number) =>
    strings.find(({ instance }) => instance === wanted)?.body.toString('utf16le') ?? '';
  return `Comment by ${textOf(0)}: ${textOf(1)}`;
}

interface Slide {
  /** By which another slide names it. */
  id: number;
  bytes: Buffer;
  /**
   * An outlineReference picks from these by position, so empty pieces must stay.
   */
  outline: string[];
}

class Presentation {
  readonly #stream: Buffer;
  /** Each save adds to the file. The newest place of a part is the one that counts. */
  readonly #places = new Map<number, number>();
  readonly #document: Buffer;

  constructor(file: Compound) {
    this.#stream = file.read('PowerPoint Document');
    const user = file.read('Current User');
    // The two fields read below end at byte 20.
    if (user.length < 20) throw engineError('engine.document.damaged');
    if (user.readUInt32LE(12) === IS_LOCKED) throw engineError('engine.document.locked');
    let edit = user.readUInt32LE(16);
    // The newest save names the document's part. Offsets include HEAD because #recordAt returns a
    // record with its head.
    const main = this.#recordAt(edit).readUInt32LE(HEAD + 16);
    // Goes from the newest save back to older ones until the offset is 0; the limit ends a chain
    // that runs in a circle.
    for (let count = 0; edit > 0 && count < MOST_EDITS; count++) {
      const record = this.#recordAt(edit);
      this.#addPlaces(this.#recordAt(record.readUInt32LE(HEAD + 12)).subarray(HEAD));
      edit = record.readUInt32LE(HEAD + 8);
    }
    // Has to wait for the loop, since the document may have been placed by any of the saves.
    this.#document = this.#part(main);
  }

  #recordAt(at: number): Buffer {
    return this.#stream.subarray(at, at + HEAD + this.#stream.readUInt32LE(at + 4));
  }

  #part(id: number): Buffer {
    const at = this.#places.get(id);
    return at === undefined ? Buffer.alloc(0) : this.#recordAt(at);
  }

  #addPlaces(list: Buffer): void {
    for (let at = 0; at + 4 <= list.length;) {
      const head = list.readUInt32LE(at);
      const first = head & 0xfffff;
      // The upper 12 bits count the places, the lower 20 give the first id: 0x00300005 stands for
      // parts 5, 6 and 7. The shift is unsigned, or a high count would turn negative.
      const count = head >>> 20;
      at += 4;
      for (let index = 0; index < count && at + 4 <= list.length; index++, at += 4) {
        // Saves arrive newest first, so a place already known must not be replaced by an older
        // one.
        if (!this.#places.has(first + index)) this.#places.set(first + index, list.readUInt32LE(at));
      }
    }
  }

  slidesOf(list: number): Slide[] {
    const slides: Slide[] = [];
    for (const item of walk(this.#document)) {
      if (item.type !== TYPE.outline || item.instance !== list) continue;
      for (const part of walk(item.body)) {
        if (part.type === TYPE.place) {
          // A part without a place gives empty bytes, yet the slide is still listed and those
          // after it keep their numbers.
          slides.push({ id: part.body.readUInt32LE(12), bytes: this.#part(part.body.readUInt32LE(0)), outline: [] });
        }
        // Text before the first place belongs to no slide and goes into an array that is thrown
        // away.
        const outline = slides.at(-1)?.outline ?? [];
        const text = readText(part);
        // Each start opens a piece, even one that gets no text: start, 'Title', start, start,
        // 'Body' gives ['Title', '', 'Body'], and a reference to 2 still finds 'Body'.
        if (part.type === TYPE.textStart) outline.push('');
        else if (text !== undefined) outline.push((outline.pop() ?? '') + text);
      }
    }
    return slides;
  }
}

/** Its boxes in their order; some hold their text themselves, others name a piece of the outline. */
function textOf({ bytes, outline }: Slide): string {
  const texts = Array.from(walk(bytes), (item) => {
    if (item.type === TYPE.comment) return readComment(item);
    // A reference to a piece that isn't there gives undefined, which is filtered out below.
    return item.type === TYPE.outlineReference ? outline[item.body.readUInt32LE(0)] : readText(item);
  });
  return texts
    .map((text) => text?.trim())
    .filter((text) => text && text !== FILLED_IN)
    .join('\n\n');
}

/** Slides of PowerPoint 97 to 2003. */
export function readOldSlides(file: Compound): string {
  const presentation = new Presentation(file);
  const notes = new Map(presentation.slidesOf(LISTS.notes).map((slide) => [slide.id, slide]));
  return presentation
    .slidesOf(LISTS.slides)
    .map((slide, index) => {
      const start = Array.from(walk(slide.bytes)).find(({ type }) => type === TYPE.slideStart);
      // The slide's first record names its notes by id; when no notes have that id, the slide
      // stands without them.
      const note = start && notes.get(start.body.readUInt32LE(16));
      const words = [textOf(slide), note && textOf(note) && `Notes: ${textOf(note)}`].filter(Boolean);
      // Numbered before empty slides are removed: if the second of three has no words, the
      // headings are 1 and 3.
      return words.length > 0 ? [`## Slide ${index + 1}`, ...words].join('\n\n') : '';
    })
    .filter(Boolean)
    .join('\n\n');
}
