/*
 * The table of ways to connect that the set-up offers, with the lookups over it. Its order is the
 * order on screen, and the list of enabled ids is derived from it, so a new row reaches both.
 */
import { KeyRound, Monitor } from 'lucide-react';
import type { ReactNode } from 'react';
import { providerIcons } from '../../../lib/providers/provider-icons.ts';
import { ProviderIcon } from '../../ui/display/provider-icon.tsx';
import { CHOICE_TO_METHOD } from '../flow/setup-mapping.ts';
import type { ApiSetupMethod, ProviderChoice } from '../records.ts';

export interface ProviderOption {
  id: ProviderChoice;
  /** A product's name, the same in every language, or else a key. */
  name: string | { key: string };
  descriptionKey: string;
  icon: ReactNode;
}

/**
 * A name that the icon map lacks gives src null instead of undefined.
 */
const mark = (name: string) => <ProviderIcon src={providerIcons.get(name) ?? null} className="size-5" />;
const SUBSCRIPTION = 'onboarding.providerSelect.subscriptionDesc';

export const PROVIDER_OPTIONS: readonly ProviderOption[] = [
  { id: 'claude', name: 'Claude Pro / Max', descriptionKey: SUBSCRIPTION, icon: mark('anthropic') },
  { id: 'chatgpt', name: 'ChatGPT Plus / Pro', descriptionKey: SUBSCRIPTION, icon: mark('openai') },
  { id: 'copilot', name: 'GitHub Copilot', descriptionKey: SUBSCRIPTION, icon: mark('copilot') },
  { id: 'grok', name: 'Grok', descriptionKey: SUBSCRIPTION, icon: mark('xai') },
  { id: 'kimi', name: 'Kimi Code', descriptionKey: SUBSCRIPTION, icon: mark('kimi') },
  { id: 'cursor', name: 'Cursor', descriptionKey: 'onboarding.providerSelect.cursorDesc', icon: mark('cursor') },
  {
    id: 'api_key',
    name: { key: 'onboarding.apiKey' },
    descriptionKey: 'onboarding.providerSelect.otherProviderDesc',
    icon: <KeyRound />,
  },
  {
    id: 'local',
    name: { key: 'onboarding.localModel.title' },
    descriptionKey: 'onboarding.providerSelect.localModelDesc',
    icon: <Monitor />,
  },
];

/** What the connect screen may offer. */
export const ENABLED_PROVIDERS: readonly ProviderChoice[] = PROVIDER_OPTIONS.map(({ id }) => id);

/**
 * Goes back from a set-up method to its card: the first row whose id maps to that method wins. A
 * method that no row maps to would give undefined in spite of the type, so the table and
 * CHOICE_TO_METHOD must change together.
 */
export const optionForMethod = (method: ApiSetupMethod): ProviderOption =>
  PROVIDER_OPTIONS.find(({ id }) => CHOICE_TO_METHOD[id] === method)!;

/**
 * "Claude Pro / Max" comes back as it is, while the key onboarding.apiKey goes through t.
 */
export const optionName = ({ name }: ProviderOption, t: (key: string) => string): string =>
  typeof name === 'string' ? name : t(name.key);
