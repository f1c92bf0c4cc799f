async function readFace({ style, parentStyleSheet }: CSSFontFaceRule) {
  const [, path = ''] = /url\("?([^")]+)/.exec(style.getPropertyValue('src')) ?? [];
  const answer = await fetch(new URL(path, parentStyleSheet?.href ?? location.href));
  const descriptors = {
    style: style.getPropertyValue('font-style') || undefined,
    weight: style.getPropertyValue('font-weight') || undefined,
    unicodeRange: style.getPropertyValue('unicode-range') || undefined,
  };
  return { family: familyOf(style), bytes: await answer.arrayBuffer(), descriptors };
}

const familyOf = (style: CSSFontFaceRule['style']) => style.getPropertyValue('font-family').replaceAll('"', '');

/** Megabytes, for a few letters that all are as wide as high. */
const isEmoji = (family: string) => family.endsWith('Emoji');

/** The window's type, for a frame that can load nothing and has to measure texts as the window will draw them. */
export async function windowFonts() {
  const family = getComputedStyle(document.body).fontFamily;
  const rules = [...document.styleSheets]
    .flatMap((sheet) => [...sheet.cssRules])
    .filter((rule) => rule instanceof CSSFontFaceRule)
    .filter(({ style }) => family.includes(familyOf(style)) && !isEmoji(familyOf(style)));
  return { family, faces: await Promise.all(rules.map(readFace)) };
}
