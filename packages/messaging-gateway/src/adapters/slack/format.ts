import type { KnownBlock } from '@slack/web-api';
import { splitText } from '../../split-text.ts';
import { cutLabel, FILLER, inRows } from '../socket/button-layout.ts';
import type { InlineButton } from '../contract.ts';

/** What one section takes. */
export const SLACK_MAX_MESSAGE = 3000;
/** Of an edited message. Links and brackets take more room than in what the agent wrote. */
export const SLACK_MAX_EDIT = 4000;
export const SLACK_MAX_BUTTONS = 25;
const BUTTONS_PER_BLOCK = 5;
const MAX_LABEL = 75;
const ACTION_PREFIX = 'velto:';
const MARK = '\0';
const PLACEHOLDER = new RegExp(`${MARK}(\\d+)${MARK}`, 'g');

/** Slack reads `<address|label>` even in code, where it would hide a part of a command from who approves it. */
const escapeMarkup = (code: string) => code.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');

/** Slack makes a link of each address and of names like "main.py", also in code that somebody pastes. */
const LINK = /<((?:https?:\/\/|mailto:|tel:)([^|>]+))(?:\|([^>]*))?>/g;

/** What somebody has typed. */
export const unescapeMarkup = (text: string): string =>
  text
    .replace(LINK, (_, address: string, name: string, label?: string) => {
      if (label && label !== name && label !== address) return `[${label}](${address})`;
      return label ?? address;
    })
    .replaceAll('&lt;', '<')
    .replaceAll('&gt;', '>')
    .replaceAll('&amp;', '&');

export function toSlackMrkdwn(markdown = ''): string {
  const spans: string[] = [];
  const keep = (span: string) => `${MARK}${spans.push(span) - 1}${MARK}`;
  const protect = (code: string) => keep(escapeMarkup(code));
  const restore = (text: string): string => text.replace(PLACEHOLDER, (_, index) => restore(spans[Number(index)]!));

  const converted = markdown
    .replaceAll(MARK, '')
    .replace(/```[^]*?```/g, protect)
    .replace(/`[^`\n]+`/g, protect)
    // Slack reads any other word in angle brackets as a link, and `<!channel>` would call everybody.
    .replace(/<(?!https?:|mailto:|[@#])/g, '&lt;')
    .replace(/\[([^[\]]+)\]\((https?:\/\/[^\s)]+)\)/g, '<$2|$1>')
    // With its underscores taken for marks, the address of a file in "__tests__" would lead nowhere.
    .replace(/https?:\/\/[^\s|<>*]*[^\s|<>.,;:!?)*~]/g, keep)
    .replace(/(\*{2,3})([^*\n]+)\1/g, '*$2*')
    .replace(/__([^_\n]+)__/g, '*$1*')
    .replace(/~~([^~\n]+)~~/g, '~$1~');
  return restore(converted.split('\n').map(convertLine).join('\n'));
}

const CODE_OR_ADDRESS =
  /```[^]*?```|`[^`\n]+`|<(https?:\/\/[^\s|<>]+)(?:\|([^<>]*))?>|(https?:\/\/[^\s|<>]*(?:[^\s|<>.,;:!?)*_~]|__))/gi;

/**
 * For edits and captions, which have no switch for previews: Slack previews no link that is named by its own address.
 */
export const withoutPreviews = (mrkdwn: string): string =>
  mrkdwn.replace(CODE_OR_ADDRESS, (code, linked?: string, label?: string, bare?: string) => {
    const address = linked ?? bare;
    if (!address) return code;
    const name = address.replace(/^https?:\/\//i, '');
    return label && label !== name ? `${label} (<${address}|${name}>)` : `<${address}|${name}>`;
  });

function convertLine(line: string): string {
  const heading = /^\s{0,3}#{1,6}\s+(.*)/.exec(line);
  // Slack knows no marks within marks, and would show them.
  return heading
    ? `*${heading[1]!.trim().replace(/\*(\S[^*]*)(?<!\s)\*/g, '$1')}*`
    : line.replace(/^(\s*)[-*+]\s+/, '$1• ');
}

export const encodeActionId = (buttonId: string): string => ACTION_PREFIX + buttonId;

export const decodeActionId = (actionId = ''): string | undefined =>
  actionId.startsWith(ACTION_PREFIX) ? actionId.slice(ACTION_PREFIX.length) : undefined;

/** The text fills as many sections as it needs, none of them folded: what is to be approved must not be cut. */
export function buildButtonBlocks(mrkdwn: string, buttons: InlineButton[]): KnownBlock[] {
  const sections = splitText(mrkdwn.trim() || FILLER, SLACK_MAX_MESSAGE);
  const elements = buttons.slice(0, SLACK_MAX_BUTTONS).map(({ id, label, data }) => ({
    type: 'button' as const,
    action_id: encodeActionId(id),
    text: { type: 'plain_text' as const, text: cutLabel(label, MAX_LABEL), emoji: true },
    value: data ?? id,
  }));
  return [
    ...sections.map((text): KnownBlock => ({ type: 'section', expand: true, text: { type: 'mrkdwn', text } })),
    ...inRows(elements, BUTTONS_PER_BLOCK).map((row): KnownBlock => ({ type: 'actions', elements: row })),
  ];
}
