/** Letters and signs of other scripts that are drawn like those of a Latin address, path or command. */
const ALIKE = [
  'асеорхуѕіјһԁԛԝӏѵАВСЕНІЈКМОРЅТХУԚԜӀ',
  'ονριυκϲϳΑΒΕΖΗΙΚΜΝΟΡΤΥΧϹϺ',
  'օոսհցՕՍ',
  String.raw`\p{Script=Cherokee}\p{Script=Lisu}\u{1D400}-\u{1D6A3}`,
  String.raw`\u037E\u2024\u2044\u2215\u29F8\uA789`,
].join('');
const WORD = String.raw`\p{L}\p{M}\p{N}_`;
const LATIN = String.raw`\p{Script=Latin}`;
const LATIN_LOOK = String.raw`${LATIN}${ALIKE}\p{M}\p{N}_`;
const AROUND = String.raw`[${LATIN_LOOK}.:/\\@-]{0,60}`;

/**
 * Such a letter in a word that looks Latin from end to end, and is so in part, or stands beside one that is: in a host
 * name or a path. Words with letters of their own, as nearly all Russian or Greek ones are, show what they are.
 */
export const LOOK_ALIKE = [
  `(?=[${ALIKE}])`,
  `(?<=(?<![${WORD}])[${LATIN_LOOK}]{0,60})`,
  `(?:(?<=[${LATIN}]${AROUND})|(?=${AROUND}[${LATIN}]))`,
  `[${ALIKE}]`,
  `(?=[${LATIN_LOOK}]{0,60}(?![${WORD}]))`,
].join('');

const SCRIPTS = { Cyrl: 'Cyrillic', Grek: 'Greek', Armn: 'Armenian' };

/** The code of the script that all these letters come from, for those that people know by name. */
export const scriptOf = (letters: string): string | undefined =>
  Object.entries(SCRIPTS).find(([, name]) =>
    new RegExp(`^(?:(?=\\p{L})\\p{Script=${name}})+$`, 'u').test(letters),
  )?.[0];
