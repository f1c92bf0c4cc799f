/*
 * Knows for each test document the pieces of text that a reader should find in it, and reports
 * those an extracted text lacks. Documents with the same content in several formats share one
 * constant, so each format is held to the same pieces. `missingFrom` cuts an entry at a slash
 * between spaces or at a line break, trims the pieces, drops empty ones and looks for the rest
 * with `stands`; an empty result means that nothing is missing. Order, repetition and surplus text
 * are not checked.
 */
import { join } from 'node:path';

/**
 * Two pieces are cut out again for `OLD_LETTER`, each with the separator after it. Both must
 * therefore stay spelled as they are there and be followed by another piece on the same line;
 * otherwise `replace` finds nothing and returns the full letter without an error.
 */
const LETTER = `Heron Society, file 7731 / Survey of the marsh / Every spring we count the nests / Counted by boat, never on foot.
  Ida Brandt / Ask Mr Okafor for the map. / the old survey / https://example.org/herons / Tabs / stay / and so do lines.
  Count / North bank / South bank / Report / Nests by bank / Bank / Nests / Remark / North / 100 / 200 / 310 / reeds cut / fence / broken
  42 / 43 / quiet / Boat hire: 64.50 a day / stands a box / A heron on one leg / عدد الأعشاش ٣١٠ في الضفة الشمالية / שלום, 310 קנים
  Zoë & Søren / Written at dawn. / Confidential until 2031`;
/** The old formats keep neither what a picture shows nor, beside it, who commented. */
const OLD_LETTER = LETTER.replace('Ida Brandt / ', '').replace('A heron on one leg / ', '');
/**
 * A slash without spaces around it doesn't separate, so `#DIV/0!` stays one piece, while `Sum of /
 * all boats` makes two that may stand apart in the text.
 */
const BUDGET = `Boats / Code / Bought / Leaves / Price / Tax / Total / 4006381333931 / 2024-05-01 / 14:30 / 12500.50 / 19.5% / 14938.1
  9783161484100 / 2023-12-31 / 07:05 / 800 / 7.0% / 856 / Sum of / all boats / Without the kayak / 13300.5 / #DIV/0!
  Crew / Zoë / TRUE / Søren / 0.3`;
/**
 * Apostrophes are compared as written: a text with a straight one in `It’s a record` lacks that
 * piece.
 */
const TALK = `Herons / return / 310 nests in 2024 / It’s a record / Pause here for 5 seconds. / Thank Mr Okafor. / Money / Boats and fuel / 12500
  Paint / red / white / 800 / Grouped 77 / Grouped 78 / Check the price of paint`;
/**
 * Shared by the three recipe files; the entries for `.odt` and `.doc` append pieces of their own,
 * so a piece added here is expected of all three.
 */
const RECIPE = `Recipe book / Take 250 g flour / Spelt, type 630. / 20 min / Eggs 3 / yolk / Milk ½ l / Oven / 180 °C / Gas 4 / in1 / in2
  second li / 45 / Boxed tip 19 / refd 37 / 4 / Ada Auth / cond 39 / In a section 41 / Numbered para 43 / مقادير ٣ أكواب`;

/**
 * Expected of both orchard files, so only what the `.ods` and the `.xls` both show belongs here.
 */
const ORCHARD = `Ingrid Marie / 41.5 / Aroma / 1204 / Clara Friis 17 / Orchard Lund / harvest 31 / Weighed by Tuva / Copy 5 of 6`;
/**
 * The brackets in the Japanese pieces are matched literally, so the reading has to follow its word
 * directly. Spaces are looser: the one in `1 280 °C` may be any white space in the text.
 */
const KILN = `Field guide to kilns / 登り窯(のぼりがま) / burns 72 hours at 1 280 °C / 東京(とうきょう) / Weighed on scale 88 / 415 kg
    Glaze / Cone 6 / Cone 10 / 1222 / 1305 / 1310 / Throw 12 bowls / Warning: 400 V / حرارة الفرن ١٢٠٠ درجة / 7½ ‰ / Pottery club Sæby
    Printed by Oda 2023-11`;

/**
 * What a reader of each file sees, in pieces that stand whole in its text. Word processors, spreadsheets and slides come
 * from LibreOffice (letter, budget, talk, kiln, orchard), from Python's libraries (minutes, stock, sales, formats, offer,
 * depot), and from hand, as Microsoft's programs write them (lease, club, pitch, corners, form).
 */
const PIECES = {
  'letter.docx': LETTER,
  'letter.odt': LETTER,
  'letter.doc': OLD_LETTER,
  'letter.rtf': OLD_LETTER,
  'minutes.docx': `Minutes 2024-17 / Board meeting / Present / Ada Lovelace / Grace Hopper / 48 / The budget of 48,750 was approved. / Line one / line two
    Item / Who / Due / Cost / Roof / Ada / 12.05.2024 / 1200 / Grace / 13.05.2024 / 100 / 200 / Sum / 1500 / Nested / in / ner 5
    Signed at 14:30 / Next meeting: 3 June`,
  'lease.docx': `Copy no. 3 / Lease § 4 / The rent rises to 1250 on 1 July 2024. / Tenant / Noor-Lee / Ida Brandt / Check passport 5512
    signs first / Within 14 days. / Third floor / Pets allowed / Deposit: 900 / Paid in advance. / Keys / front door / Meter / A=12x/7
    Heating / Winter / 80 / Summer / 15 / paid / monthly / العقد ساري لمدة ٢٤ شهرا`,
  'club.docx': `mailto:ida@example.org / Ida / the site / https://example.org/x / ✓ done / α=0.05 / 東京 / とうきょう / ☒ Vegetarian / 3 Figure
    in control / h1 / software / Shown to all / x^2√y / one / two / old box / WordArt 99`,
  'budget.xlsx': BUDGET,
  'budget.ods': BUDGET,
  'budget.xls': BUDGET,
  'stock.xlsx': `Stock / Barcode / Postcode / Received / At / Weight / Share / Value / Stay / 4006381333931 / 01067 / 2024-05-01 / 14:30
    12.345678 / kg / 15.5% / =E2*10 / 26:15 / 123456789012345 / 80331 / 2024-12-31 / 23:59:30 / 00:05 / 1234567.891 / 100% / =SUM(G2:G2)
    1:30 / Shelf 9 / lower half / left / Moved by Grace / Notes & more / 00123 / TRUE / far away`,
  'sales.xlsx': `Sales / Day / Region / Turnover / 2024-01-05 / North / 1234.5 / 2024-05-01 / South / 987654.321 / 1999-12-31 / West / 0
    Total of all / 986419.821 / Estimated by phone / Source: till 4 / Old figures / https://example.org/sales / Turnover chart`,
  'formats.xlsx': `1234567 / 1234.5 / 0.5 / 2023-03-15 18:00 / 2023-03-15 / 36:00:00 / 0.000012345 / 12345678.9 / No. 42 / 0.3 / 123456789012
    5551234567 / 07 / 3.14159 / yes / 99.5°C / 12.345 °C / 12.345% / 1200 / 1000000000000000 / 1.005 / TRUE / #N/A / 2024-05-01 / long / lead`,
  'corners.xlsx': 'first / 7 / last',
  'depot.xlsx': `Depot & yard / PX-0071 / Håkon / 3.25 / 2025-02-07 / 17.5% / 2025-02-08 06:05 / Dock 6 / Broken slat 45 / Depot Kiel
    Stocktaking 2025 & more / Signed: R. Voigt / 17 copies / Even foot 18 / First head 19 / cubic metres / Head of an empty sheet 20`,
  'orchard.ods': ORCHARD,
  'orchard.xls': ORCHARD,
  'wages.xlsx': `First half / 3100.50 € / 8.25% / 1234567 / 2500000 / -42.5 / 42:00:00 / Room 100 / hidden col 51 / 1899-12-27 / 1900-01-01
    40:30:00 / Ask payroll 771 / Secret rate / 17.25 / deep 909 / corner 31 / Wage chart`,
  'register.ods': `Parish register / Anders / 1850-03-04 / 26:30 / 1234.50 € / 100:05:07 / -99.95 € / 1583-01-02 / -02:15 / 12.5%
    See folio 88 / para two / Grouped 61`,
  'register.xls': `Parish register / Anders / 1850-03-04 / 26:30:00 / 1234.50 € / 100:05:07 / 1583-01-02 / -02:15:00 / 12.5%`,
  'recipe.odt': `${RECIPE} / 漢字(かんじ) / Shape says 23`,
  'recipe.doc': `${RECIPE} / Shape says 23`,
  'recipe.rtf': RECIPE,
  'kiln.doc': KILN,
  'kiln.rtf': KILN,
  'talk.pptx': TALK,
  'talk.odp': TALK,
  'pitch.pptx': `Our / plan / We’re ready — 95 % / 01/05/2024 / Growth / Seed / Harvest / Members / People / 2023 / 2024 / 512 / 768
    Both years / 100 / 200 / 300 / Mention the grant of 40 000 / Is 768 final?`,
  'pitch.ppt': `Our / plan / We’re ready — 95 % / Growth / Mention the grant of 40 000 / Ida Brandt / Is 768 final?`,
  'offer.eml': `Angebot für Höhlentour 2024 / Zoë Okafor / søren@example.org / Grüße aus Köln / 1.250 € / Boot / 64,50
    https://example.org/tour / Die Brücke ist gesperrt. / Preisübersicht.xlsx / first / 7 / last / Straße;310`,
  'form.pdf': `Application for a hide / Full name / Zoë Okafor / Nests / 310 / Paid: Yes / Marsh / South bank / Ring her before 14:30`,
} as const;

/** As an iPhone takes it, 64 by 48. */
export const PHOTO = join(import.meta.dirname, 'photo.heic');

type DocumentName = keyof typeof PIECES;
/**
 * `Object.keys` is typed as plain strings, hence the cast. A file added to `PIECES` joins this
 * list by itself.
 */
export const DOCUMENTS = Object.keys(PIECES) as DocumentName[];

export const pathOfDocument = (name: DocumentName): string => join(import.meta.dirname, name);

/** "100" does not stand in "100200". */
function stands(piece: string, text: string): boolean {
  // Escaping comes first, since the backslash and plus of `\s+` would otherwise be escaped too.
  // `19.5%` becomes `19\.5%`, and `Sum of` also matches across a line break. Only characters with
  // a meaning in a pattern are escaped, as the `u` flag rejects needless escapes.
  const words = piece.replace(/[$()*+.?[\\\]^{|}]/g, String.raw`\$&`).replace(/\s+/g, String.raw`\s+`);
  // `\p` needs the `u` flag. `\b` would not do: it knows only ASCII word characters and fails at
  // pieces such as `#N/A` or those in Arabic. Punctuation counts as a border, so `14:30` also
  // stands in `14:30:00`.
  return new RegExp(String.raw`(?<![\p{L}\p{N}])${words}(?![\p{L}\p{N}])`, 'u').test(text);
}

/** What a reader of the document sees and a reader of this text doesn't. */
export const missingFrom = (name: DocumentName, text: string): string[] =>
  PIECES[name]
    .split(/ \/ |\n/)
    .map((piece) => piece.trim())
    .filter((piece) => piece && !stands(piece, text));
