import type { MermaidConfig } from 'mermaid';

/** The library computes with colours, so it can't read the page's properties. */
const PALETTES = {
  light: {
    ground: '#ffffff',
    shape: '#f3f3f5',
    border: '#c9cacf',
    text: '#1c1d22',
    accent: '#ece6fb',
    group: '#fafafb',
    line: '#7b7d86',
    note: '#fdf3e1',
    noteBorder: '#e8cf9f',
    /** Grounds for text. */
    tints: ['#cfc2f5', '#b5d8f5', '#b8e3c6', '#f7dca0', '#f5bdbd', '#aee2df', '#f2c4e4', '#d9dade'],
  },
  dark: {
    ground: '#16171b',
    shape: '#2b2c33',
    border: '#4a4c55',
    text: '#e9eaee',
    accent: '#3a3352',
    group: '#222329',
    line: '#8d8f99',
    note: '#3a3222',
    noteBorder: '#5c4d2d',
    tints: ['#57469a', '#2b5c8a', '#2c6644', '#7a5c1c', '#8a3a3e', '#1f6664', '#7d3a68', '#4f515b'],
  },
};
type Palette = typeof PALETTES.light;

/** For lines and bars, on either ground. */
const INKS = ['#8b6fe0', '#e0962f', '#3f93d9', '#43a56b', '#dd5f63', '#2fa8a3', '#cc66ad', '#8d8f99'];

/** Left to itself, a chart of tasks is as wide as the window, and then shrinks with its words to fit the answer. */
const GANTT = { useWidth: 720, leftPadding: 100, rightPadding: 30, fontSize: 12, sectionFontSize: 12 };

/** The library centres the words in a mind map's round and square shapes only when they are HTML. */
const CORRECTIONS = `
  .mindmap-node:has(> circle, > rect, > polygon) text { text-anchor: middle }
  rect.rect { fill-opacity: 0.3 }
  .grid .tick line { stroke: #8885 }`;

const numbered = (name: string, colors: string[], first = 0) =>
  Object.fromEntries(Array.from({ length: 12 }, (_, index) => [name + (first + index), colors[index % colors.length]]));

/** What the library would derive from our greys can't be told apart, or is black. */
const seriesColors = ({ tints, text, ground, line }: Palette) => ({
  ...numbered('pie', tints, 1),
  ...numbered('cScale', tints),
  ...numbered('cScaleInv', [line]),
  ...numbered('git', tints),
  ...numbered('gitBranchLabel', [text]),
  pieOpacity: '1',
  pieStrokeColor: ground,
  pieOuterStrokeWidth: '0',
  pieTitleTextSize: '18px',
});

const taskColors = ({ tints: [violet, blue, , , red], shape, border, line }: Palette) => ({
  taskBkgColor: blue,
  activeTaskBkgColor: violet,
  activeTaskBorderColor: line,
  critBkgColor: red,
  doneTaskBkgColor: shape,
  doneTaskBorderColor: border,
  altSectionBkgColor: border,
  excludeBkgColor: shape,
});

function chartColors({ text, line }: Palette) {
  const ofAxis = (axis: string) => ({
    [`${axis}TitleColor`]: text,
    [`${axis}LabelColor`]: text,
    [`${axis}TickColor`]: line,
    [`${axis}LineColor`]: line,
  });
  const words = { titleColor: text, dataLabelColor: text, legendTextColor: text };
  return { ...words, ...ofAxis('xAxis'), ...ofAxis('yAxis'), backgroundColor: 'none', plotColorPalette: INKS.join() };
}

export function diagramLook(isDark: boolean): MermaidConfig {
  const palette = PALETTES[isDark ? 'dark' : 'light'];
  const themeVariables = {
    darkMode: isDark,
    fontSize: '14px',
    background: palette.ground,
    primaryColor: palette.shape,
    primaryBorderColor: palette.border,
    primaryTextColor: palette.text,
    secondaryColor: palette.accent,
    tertiaryColor: palette.group,
    lineColor: palette.line,
    noteBkgColor: palette.note,
    noteBorderColor: palette.noteBorder,
    noteTextColor: palette.text,
    sequenceNumberColor: palette.ground,
    xyChart: chartColors(palette),
    ...seriesColors(palette),
    ...taskColors(palette),
  };
  // Words on a line would stand on a patch of another colour, with the line shining through.
  const themeCSS = `${CORRECTIONS}\n.edgeLabel rect, .edgeLabel .label rect { fill: ${palette.ground}; opacity: 1 }`;
  return { theme: 'base', themeVariables, themeCSS, fontFamily: 'inherit', gantt: GANTT };
}

/** A model fills shapes without knowing the theme: their words become black or white, unless it coloured those too. */
export function withReadableLabels(svg: string): string {
  const inert = document.createElement('template');
  inert.innerHTML = svg;
  for (const group of inert.content.querySelectorAll('.node, .cluster')) {
    const fill = group.querySelector<SVGElement>(':scope > [style*="fill"]:not(.label)')?.style.fill;
    if (!fill || /none|transparent/.test(fill)) continue;
    for (const { style } of group.querySelectorAll('text')) {
      if (!style.fill) style.fill = `oklch(from ${fill} clamp(0.2, (0.62 - l) * 1000, 1) 0 0 / 1)`;
    }
  }
  return inert.innerHTML;
}
