/*
 * Makes one text of a mail: its head, its body, then a section for each attached file. Two
 * readers, one for mails as they travel and one for Outlook's file of parts, fill the same Mail,
 * and toMarkdown writes it. What an attachment holds is left to the ReadFile the caller hands in.
 * An Outlook mail attached to another is read by the same function again, with its folder put
 * before the names of its parts.
 */
import { randomUUID } from 'node:crypto';
import PostalMime, { type Address } from 'postal-mime';
import type { Compound } from './compound.ts';

/** The text of a file that came with a mail; nothing for one that has none. */
export type ReadFile = (name: string, bytes: Buffer) => Promise<string | undefined>;

/**
 * Reading waits until toMarkdown calls it, which is also where a failure is caught for each file
 * by itself.
 */
interface MailFile {
  name: string;
  read: () => Promise<string | undefined>;
}

/**
 * The head is written in the order of its keys, without empty values. The html counts only when
 * the text is missing or blank.
 */
interface Mail {
  head: Readonly<Record<string, string | undefined>>;
  text?: string;
  html?: string;
  files: MailFile[];
}

/** The library turns a page into text only beside another text. */
export async function pageToText(html: string): Promise<string> {
  // Random, because a page that happened to contain the border would be cut off there.
  const border = randomUUID();
  const part = (type: string, text: string) => `--${border}\nContent-Type: text/${type}; charset=utf-8\n\n${text}\n`;
  const parts = [part('plain', ''), part('html', html), `--${border}--`];
  const { text = '' } = await PostalMime.parse(
    `Content-Type: multipart/mixed; boundary="${border}"\n\n${parts.join('')}`,
  );
  return text;
}

async function toMarkdown({ head, text, html = '', files }: Mail): Promise<string> {
  const lines = Object.entries(head).flatMap(([name, value]) => (value ? `${name}: ${value}` : []));
  const attached = files.map(async ({ name, read }) => {
    // One that cannot be read takes nothing from the mail.
    const content = await read().catch(() => undefined);
    return [`## Attached file: ${name}`, content].filter(Boolean).join('\n\n');
  });
  const body = text?.trim() ? text : await pageToText(html);
  // Files are read side by side, but Promise.all gives them back in the order they were attached.
  return [lines.join('\n'), body.trim(), ...(await Promise.all(attached))].filter(Boolean).join('\n\n');
}

/**
 * A group is replaced by its members, and an undefined entry, such as a missing sender,
 * disappears. With both a name and an address the latter goes in angle brackets; otherwise
 * whichever exists stands alone.
 */
const toNames = (addresses: readonly (Address | undefined)[] = []): string =>
  addresses
    .flatMap((one) => one?.group ?? one ?? [])
    .map(({ name, address }) => (name && address ? `${name} <${address}>` : name || address))
    .join(', ');

/** A mail as it travels, and as most programs save it. */
export async function readMail(bytes: Buffer, readFile: ReadFile): Promise<string> {
  const mail = await PostalMime.parse(bytes);
  const { subject, date, text, html, attachments } = mail;
  const head = {
    Subject: subject,
    From: toNames([mail.from]),
    To: toNames(mail.to),
    Cc: toNames(mail.cc),
    Date: date,
  };
  const files = attachments.map(({ filename, mimeType, content }) => {
    const name = filename ?? mimeType;
    return { name, read: () => readFile(name, Buffer.from(content as ArrayBuffer)) };
  });
  return toMarkdown({ head, text, html, files });
}

const SENT_AT = 0x00390040;
/** Between 1601, from which Windows counts, and 1970. */
const EPOCH_MS = 11_644_473_600_000;

/** As Outlook saves it: each field is a part of its own, named by its number and type. */
export async function readOutlookMail(file: Compound, readFile: ReadFile, folder = ''): Promise<string> {
  const bytesOf = (field: string, place = folder) => file.read(`${place}__substg1.0_${field}`);
  // Tries the UTF-16 part first, then the one in single bytes. A missing part reads as empty, so a
  // field that has neither gives ''.
  const textOf = (field: string, place = folder) =>
    bytesOf(`${field}001F`, place).toString('utf16le') ||
    new TextDecoder('windows-1252').decode(bytesOf(`${field}001E`, place));
  const fields = file.read(`${folder}__properties_version1.0`);
  // Entries are sought at each multiple of 8, so the length of the header before them need not be
  // known.
  const dateAt = Array.from({ length: Math.floor(fields.length / 8) }, (_, index) => index * 8).find(
    (at) => fields.readUInt32LE(at) === SENT_AT,
  );
  // Time is counted in steps of 100 nanoseconds: 116444736000000000 / 10000 is 11644473600000
  // milliseconds, and less EPOCH_MS that is 0, the start of 1970. The division is done on the
  // bigint, as the raw value is too large for a number to hold exactly.
  const date = dateAt && new Date(Number(fields.readBigUInt64LE(dateAt + 8) / 10_000n) - EPOCH_MS);
  // An attachment has many parts with the same beginning, and the set keeps one of each. The
  // pattern is tied to the start of what follows the folder, so files of an attached mail count as
  // that mail's own.
  const places = new Set(
    file.names.flatMap((name) =>
      name.startsWith(folder) ? (/^__attach_version1\.0_#\w+\//.exec(name.slice(folder.length))?.[0] ?? []) : [],
    ),
  );
  const files = [...places].map((name) => {
    const place = folder + name;
    const mail = `${place}__substg1.0_3701000D/`;
    const fileName = textOf('3707', place) || textOf('3704', place) || textOf('3001', place);
    // An attached mail is known by having properties of its own in this folder.
    const isMail = file.has(`${mail}__properties_version1.0`);
    const read = () =>
      isMail ? readOutlookMail(file, readFile, mail) : readFile(fileName, bytesOf('37010102', place));
    return { name: fileName, read };
  });
  // An address without @, < or > is emptied, as it may be a name from a directory; the sender's
  // name then stands alone.
  const sender = [textOf('0C1A'), (textOf('5D01') || textOf('0C1F')).replace(/^[^<>@]+$/, '')];
  const head = {
    Subject: textOf('0037'),
    From: sender[1] && sender[1] !== sender[0] ? `${sender[0]} <${sender[1]}>` : sender[0],
    To: textOf('0E04'),
    Cc: textOf('0E03'),
    Date: date && !Number.isNaN(date.getTime()) ? date.toISOString() : undefined,
  };
  const html = bytesOf('10130102').toString('utf8') || textOf('1013');
  return toMarkdown({ head, text: textOf('1000'), html, files });
}
