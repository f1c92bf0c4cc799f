const LOW_SIGNAL_MAX_CHARS = 12;
const LOW_SIGNAL_MAX_WORDS = 2;
const MAX_TITLE_WORDS = 10;
const MAX_TITLE_CHARS = 100;
const SNIPPET_CHARS = 500;
const PREAMBLE_CHARS = 40;
const EXAMPLES = [
  'Auto Title Generation',
  'Dark Mode Support',
  'Fix API Authentication',
  'Database Schema Design',
  'Weekly Report Draft',
];

const ONLY_A_TITLE = 'Reply with ONLY a short descriptive title (2-5 words).';
const PLAIN_LABEL = 'Use a short descriptive label. Use plain text only - no markdown.';

export interface TitleOptions {
  /** The native name of the language that the title should be in. */
  language?: string;
}

const wordsOf = (text: string) => text.split(/\s+/).filter(Boolean);
const exampleLine = (titles: string[]) => `Examples: ${titles.map((title) => `"${title}"`).join(', ')}`;

export function sliceAtWord(text: string, max: number): string {
  if (text.length <= max) return text;
  const space = text.lastIndexOf(' ', max);
  // Chinese and Japanese have hardly any, and the last one may stand near the start.
  const isInWord = space > 0 && !/[\p{Script=Han}\p{Script=Hiragana}]/u.test(text.slice(space, max));
  return text.slice(0, isInWord ? space : max);
}

/** Only what can be the name of a language gets into the prompt. */
function languageLine(language = ''): string {
  const name = language.trim().replace(/\s+/g, ' ');
  if (name && name.length <= 40 && /^[\p{L}\p{M}\s-]+$/u.test(name)) return `Reply in ${name}.`;
  return "Reply in the same language as the user's messages.";
}

export function buildTitlePrompt(message: string, options: TitleOptions = {}): string {
  return [
    `What topic or area is the user exploring? ${ONLY_A_TITLE}`,
    PLAIN_LABEL,
    languageLine(options.language),
    exampleLine(EXAMPLES),
    '',
    `User: ${sliceAtWord(message, SNIPPET_CHARS)}`,
    '',
    'Topic:',
  ].join('\n');
}

function isLowSignal(message: string): boolean {
  // A Chinese sign says as much as several letters.
  const text = message.trim().replace(/\p{Script=Han}/gu, '···');
  return text.length <= LOW_SIGNAL_MAX_CHARS && wordsOf(text).length <= LOW_SIGNAL_MAX_WORDS && !/[?？]/.test(text);
}

/** At most three messages that show where a conversation began, went and ended. */
export function selectSpreadMessages(allUserMessages: string[]): string[] {
  const end = allUserMessages.findLastIndex((message) => !isLowSignal(message)) + 1;
  const messages = end > 0 ? allUserMessages.slice(0, end) : allUserMessages;
  if (messages.length <= 3) return [...messages];
  return [0, Math.floor((messages.length * 2) / 3), messages.length - 1].map((index) => messages[index] as string);
}

const SECTION_LABELS = ['', 'User message:', 'User messages (first, last):'];

export function buildRegenerateTitlePrompt(
  recentUserMessages: string[],
  lastAssistantResponse: string,
  options: TitleOptions = {},
): string {
  return [
    'Based on these messages, what is this conversation about?',
    ONLY_A_TITLE,
    PLAIN_LABEL,
    'Ignore short acknowledgement messages such as "ok", "thanks" and "do it"; they carry no topic.',
    languageLine(options.language),
    exampleLine(EXAMPLES.slice(0, 4)),
    '',
    SECTION_LABELS[recentUserMessages.length] || 'Selected user messages:',
    recentUserMessages.map((message) => sliceAtWord(message, SNIPPET_CHARS)).join('\n\n'),
    '',
    'Latest assistant response:',
    sliceAtWord(lastAssistantResponse, SNIPPET_CHARS),
    '',
    'Topic:',
  ].join('\n');
}

/** Small models repeat the last word of the prompt, in the language that they were asked for. */
const LABELS =
  'title|topic|titel|thema|título|tema|cím|téma|tytuł|temat|назва|тема|标题|主题|话题|タイトル|トピック|件名|題名|テーマ';
const PREAMBLE = new RegExp(
  String.raw`^(?:${LABELS}|sure|okay|ok)$|^(?:sure|okay|ok|here's|here is)\b|^the\s+(?:title|topic)\b`,
);
const QUOTED = /^(?:"[^]*"|'[^]*'|[“„”][^]*[“”]|«[^]*»|「[^]*」|『[^]*』)$/;

function withoutPreambles(text: string): string {
  const colon = text.search(/[:：]/);
  if (colon < 1 || colon >= PREAMBLE_CHARS || !PREAMBLE.test(text.slice(0, colon).trim().toLowerCase())) return text;
  return withoutPreambles(text.slice(colon + 1).trim());
}

/** Cleans the model's answer; null when no usable title is left. */
export function validateTitle(title: string | null | undefined): string | null {
  if (!title) return null;
  let text = withoutPreambles(title.trim());
  if (QUOTED.test(text)) text = text.slice(1, -1);
  if (/^\*\*[^]*\*\*$/.test(text)) text = text.slice(2, -2);
  text = text.replace(/^[#*-]+\s+/, '').trim();
  const isTitle = text && text.length < MAX_TITLE_CHARS && wordsOf(text).length <= MAX_TITLE_WORDS;
  return isTitle ? text : null;
}
