/*
 * Turns the saved preferences into two texts: a block for the agents' system prompt and a markdown
 * summary for the user. Both load the preferences afresh on each call and share the helpers for
 * location and language. The language comes from the running i18n instance, not from the
 * preferences file.
 */
import { i18n } from '../../i18n/instance.ts';
import { isLanguageCode, LANGUAGES } from '../../i18n/languages.ts';
import { getPreferencesPath, loadPreferences } from './preferences.ts';
import type { UserLocation, UserPreferences } from '../types.ts';

/** With line breaks it could pass for another part of the prompt. */
const inOneLine = (text: string) =>
  String(text)
    .replace(/[\s\p{Cc}]+/gu, ' ')
    .trim();

/** The preferences as a block of the agents' system prompt; empty when there is nothing to tell. */
export function formatPreferencesForPrompt(): string {
  const preferences = loadPreferences();
  const { name, timezone, location, notes } = preferences;
  const isEnglish = currentLanguage() === 'en';
  // A record without any key gives no block, even when the language isn't English.
  if (Object.keys(preferences).length === 0) return '';
  // A record with only a timestamp, say, still gives a block if the language isn't English, so
  // that the agent learns of it. The test is on `location` itself, so `{ city: '' }` passes it and
  // yields a block with just the language line.
  if (!name && !timezone && !location && !notes && isEnglish) return '';
  const place = joinLocation(location);
  // The empty string at the end of the list makes the block end with a line break.
  return [
    '## User Preferences - User has explicitly set these preferences, so adhere to them',
    '',
    ...(name ? [`- Name: ${inOneLine(name)}`] : []),
    ...(timezone ? [`- Timezone: ${inOneLine(timezone)}`] : []),
    ...(place ? [`- Location: ${inOneLine(place)}`] : []),
    `- Preferred language: ${currentLanguageName()}`,
    ...(notes ? ['', '### Notes about this user', notes] : []),
    '',
  ].join('\n');
}

/** The preferences as markdown for the user. */
export function formatPreferencesDisplay(): string {
  const preferences = loadPreferences();
  return [
    '**Your Preferences**',
    '',
    'Your preferences help personalise your experience. The assistant uses these to provide more relevant responses (e.g., timezone for scheduling, language for communication).',
    '',
    ...describe(preferences),
    '',
    '**How to update:** Just tell the assistant, for example "My name is Alex" or "I live in Lisbon, my timezone is Europe/Lisbon".',
    `**Config file:** \`${getPreferencesPath()}\``,
  ].join('\n');
}

/**
 * Unlike the prompt, this tests the joined location, so one with only empty fields counts as
 * nothing saved. A language or timestamp alone doesn't count either.
 */
function describe({ name, timezone, location, notes, updatedAt }: UserPreferences): string[] {
  const place = joinLocation(location);
  if (!name && !timezone && !place && !notes) return ['**Status:** Nothing saved yet.'];
  return [
    `- Name: ${name || '(not set)'}`,
    `- Timezone: ${timezone || '(not set)'}`,
    `- Location: ${place || '(not set)'}`,
    `- Language: ${currentLanguageName()} (via Appearance settings)`,
    ...(notes ? ['', '**Notes**', notes] : []),
    ...(updatedAt ? ['', `_Last updated: ${new Date(updatedAt).toLocaleString()}_`] : []),
  ];
}

/**
 * Missing, null and empty parts are dropped with their commas: a city "Pécs" and a country
 * "Hungary" without a region give "Pécs, Hungary", and no location gives an empty string.
 */
function joinLocation(location: UserLocation | undefined): string {
  return [location?.city, location?.region, location?.country].filter(Boolean).join(', ');
}

function currentLanguage(): string {
  return i18n.resolvedLanguage ?? 'en';
}

/**
 * A code that isn't in the list of languages is named as English, so the lookup can't miss.
 */
function currentLanguageName(): string {
  const code = currentLanguage();
  return LANGUAGES[isLanguageCode(code) ? code : 'en'].nativeName;
}
