import { posix } from 'node:path';
import { inflateRawSync } from 'node:zlib';
import { engineError } from '@velto/shared/i18n/say';
import { attributeOf, readElements, type XmlElement } from './xml.ts';

/** Of all parts that are read. A few kilobytes can unpack to the whole memory. */
const MOST_UNPACKED = 300_000_000;
const DIRECTORY_END = 0x06054b50;
const DIRECTORY_ENTRY = 0x02014b50;
const STORED = 0;

interface Entry {
  isPacked: boolean;
  packedSize: number;
  start: number;
}

/** Reads the directory at the end; what a part says of its own size can be untrue. */
function listEntries(zip: Buffer): Map<string, Entry> {
  const entries = new Map<string, Entry>();
  const end = zip.lastIndexOf(Buffer.from('PK\x05\x06', 'latin1'));
  if (end < 0 || zip.readUInt32LE(end) !== DIRECTORY_END) throw engineError('engine.document.damaged');
  let at = zip.readUInt32LE(end + 16);
  for (let left = zip.readUInt16LE(end + 10); left > 0 && zip.readUInt32LE(at) === DIRECTORY_ENTRY; left--) {
    const nameLength = zip.readUInt16LE(at + 28);
    const name = zip.toString('utf8', at + 46, at + 46 + nameLength).replaceAll('\\', '/');
    entries.set(name, {
      isPacked: zip.readUInt16LE(at + 10) !== STORED,
      packedSize: zip.readUInt32LE(at + 20),
      start: zip.readUInt32LE(at + 42),
    });
    at += 46 + nameLength + zip.readUInt16LE(at + 30) + zip.readUInt16LE(at + 32);
  }
  return entries;
}

/** Where a part points to: by id, the other part's path or an address. */
export type Relations = ReadonlyMap<string, { type: string; target: string }>;

/** An office document: a ZIP archive whose parts name each other. */
export class Archive {
  readonly #zip: Buffer;
  readonly #entries: Map<string, Entry>;
  #left: number;

  constructor(zip: Buffer, mostUnpacked = MOST_UNPACKED) {
    this.#left = mostUnpacked;
    this.#zip = zip;
    this.#entries = listEntries(zip);
  }

  /** From which all others are reached. */
  get mainPart(): string | undefined {
    return [...this.relationsOf('').values()].find(({ type }) => type === 'officeDocument')?.target;
  }

  /** Nothing for a part that is missing. */
  read(name: string): string {
    const bytes = this.#unpack(name);
    const encoding = bytes[0] === 0xff && bytes[1] === 0xfe ? 'utf-16le' : 'utf-8';
    return new TextDecoder(encoding).decode(bytes);
  }

  /** For a library that unpacks whatever there is. */
  checkSize(): void {
    for (const name of this.#entries.keys()) this.#unpack(name);
  }

  #unpack(name: string): Buffer {
    const entry = this.#entries.get(name);
    if (!entry) return Buffer.alloc(0);
    const { start, packedSize, isPacked } = entry;
    const from = start + 30 + this.#zip.readUInt16LE(start + 26) + this.#zip.readUInt16LE(start + 28);
    const packed = this.#zip.subarray(from, from + packedSize);
    const bytes = isPacked ? this.#inflate(packed) : packed;
    this.#left -= bytes.length;
    return bytes;
  }

  #inflate(packed: Buffer): Buffer {
    try {
      return inflateRawSync(packed, { maxOutputLength: Math.max(this.#left, 1) });
    } catch (error) {
      const isTooLarge = (error as NodeJS.ErrnoException).code === 'ERR_BUFFER_TOO_LARGE';
      throw engineError(isTooLarge ? 'engine.document.tooLarge' : 'engine.document.damaged');
    }
  }

  /** The names of the parts that one is about, by the ids that it uses. */
  relationsOf(part: string): Relations {
    const xml = this.read(posix.join(posix.dirname(part), '_rels', `${posix.basename(part)}.rels`));
    const toTarget = (item: XmlElement) => {
      const target = attributeOf(item, 'Target') ?? '';
      const isOutside = attributeOf(item, 'TargetMode') === 'External';
      return isOutside ? target : posix.resolve('/', posix.dirname(part), target).slice(1);
    };
    return new Map(
      readElements(xml).map((item) => [
        attributeOf(item, 'Id') ?? '',
        { type: (attributeOf(item, 'Type') ?? '').split('/').at(-1)!, target: toTarget(item) },
      ]),
    );
  }
}
