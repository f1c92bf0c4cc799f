/**
 * Decides by its form whether a text is one CSS colour: a hex value, a known name, or a call of a
 * colour function. For a call, the arguments may hold only certain characters, balanced brackets
 * and known nested functions. The check works on a trimmed lower-case copy, so the word lists and
 * patterns need no capitals.
 */
const words = (text: string) => new Set(text.split(/\s+/));

const NAMES = words(`transparent currentcolor aliceblue antiquewhite aqua aquamarine azure beige bisque black
  blanchedalmond blue blueviolet brown burlywood cadetblue chartreuse chocolate coral cornflowerblue cornsilk crimson
  cyan darkblue darkcyan darkgoldenrod darkgray darkgreen darkgrey darkkhaki darkmagenta darkolivegreen darkorange
  darkorchid darkred darksalmon darkseagreen darkslateblue darkslategray darkslategrey darkturquoise darkviolet deeppink
  deepskyblue dimgray dimgrey dodgerblue firebrick floralwhite forestgreen fuchsia gainsboro ghostwhite gold goldenrod
  gray green greenyellow grey honeydew hotpink indianred indigo ivory khaki lavender lavenderblush lawngreen
  lemonchiffon lightblue lightcoral lightcyan lightgoldenrodyellow lightgray lightgreen lightgrey lightpink lightsalmon
  lightseagreen lightskyblue lightslategray lightslategrey lightsteelblue lightyellow lime limegreen linen magenta maroon
  mediumaquamarine mediumblue mediumorchid mediumpurple mediumseagreen mediumslateblue mediumspringgreen
  mediumturquoise mediumvioletred midnightblue mintcream mistyrose moccasin navajowhite navy oldlace olive olivedrab
  orange orangered orchid palegoldenrod palegreen paleturquoise palevioletred papayawhip peachpuff peru pink plum
  powderblue purple rebeccapurple red rosybrown royalblue saddlebrown salmon sandybrown seagreen seashell sienna silver
  skyblue slateblue slategray slategrey snow springgreen steelblue tan teal thistle tomato turquoise violet wheat white
  whitesmoke yellow yellowgreen accentcolor accentcolortext activetext buttonborder buttonface buttontext canvas
  canvastext field fieldtext graytext highlight highlighttext linktext mark marktext selecteditem selecteditemtext
  visitedtext`);
const COLOR_FUNCTIONS = words(
  'rgb rgba hsl hsla hwb lab lch oklab oklch color color-mix light-dark contrast-color var',
);
/**
 * These count only inside a colour function: "calc(1)" by itself is refused.
 */
const MATH_FUNCTIONS = words('calc min max clamp round mod rem abs sign pow sqrt sin cos tan');

const HEX = /^#(?:[\da-f]{3,4}|[\da-f]{6}|[\da-f]{8})$/;
/**
 * The inner part runs to the last bracket, so "rgb(1) (2)" matches with "1) (2" inside; isBalanced
 * is what refuses it.
 */
const CALL = /^([a-z-]+)\(([\w\s#%.,/*+()-]+)\)$/;

/**
 * Every way in which CSS writes a colour. Checks the form, not the numbers; what passes is one value that can neither
 * end its declaration nor load anything.
 */
export function isCssColor(value: string): boolean {
  const text = value.trim().toLowerCase();
  if (HEX.test(text) || NAMES.has(text)) return true;
  // Without a match the name is empty, which is in no list, so the next line returns false.
  const [, name = '', inner = ''] = CALL.exec(text) ?? [];
  // The pattern allows a slash and a star, but side by side they would open a comment.
  if (!COLOR_FUNCTIONS.has(name) || !inner.trim() || inner.includes('/*') || !isBalanced(inner)) return false;
  // Finds each name directly before an opening bracket: "rgb(calc(1 + 2) 0 0)" gives "calc" and
  // passes, "rgb(url(x))" gives "url" and fails. A bracket without a name only groups and is not
  // listed.
  const nested = inner.match(/(?<![\w-])[\w-]+(?=\()/g) ?? [];
  return nested.every((called) => COLOR_FUNCTIONS.has(called) || MATH_FUNCTIONS.has(called));
}

function isBalanced(text: string): boolean {
  let depth = 0;
  for (const character of text) {
    if (character === '(') depth++;
    // Counting alone would accept ")(", so a closing bracket with nothing open fails at once.
    if (character === ')' && --depth < 0) return false;
  }
  return depth === 0;
}
