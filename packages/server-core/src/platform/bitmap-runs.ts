const END_OF_ROW = 0;
const END_OF_PICTURE = 1;
const JUMP = 2;

interface Layout {
  width: number;
  height: number;
  /** With 4, a byte holds two colours, which take turns. */
  bits: number;
}

/** The pixels of a run-length coded bitmap as one palette index each, in the order of its rows. Skipped ones are 0. */
export function expandRuns(coded: Buffer, { width, height, bits }: Layout): Uint8Array {
  const pixels = new Uint8Array(width * height);
  let [x, y, at] = [0, 0, 0];
  const next = () => {
    if (at >= coded.length) throw new Error('The bitmap is damaged');
    return coded[at++]!;
  };
  const draw = (count: number, byteOf: (index: number) => number) => {
    const visible = Math.min(count, width - x);
    for (let index = 0; index < visible; index++) {
      pixels[y * width + x + index] = bits === 8 ? byteOf(index) : (byteOf(index) >> (index % 2 ? 0 : 4)) & 0xf;
    }
    x += count;
  };
  while (y < height) {
    const count = next();
    const value = next();
    if (count > 0) draw(count, () => value);
    else if (value === END_OF_PICTURE) break;
    else if (value === END_OF_ROW) [x, y] = [0, y + 1];
    else if (value === JUMP) [x, y] = [x + next(), y + next()];
    else {
      // As many pixels as they are, filled up to an even number of bytes.
      const start = at;
      draw(value, (index) => coded[start + Math.floor((index * bits) / 8)] ?? 0);
      at += Math.ceil((value * bits) / 16) * 2;
    }
  }
  return pixels;
}
