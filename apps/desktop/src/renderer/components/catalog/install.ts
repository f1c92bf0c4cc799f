/*
 * Adds a catalog entry to a workspace through the desktop API. `CatalogInstaller.install` picks
 * the way by the shape of the entry: skills, flows and automations take a single creating call,
 * while a connector is created first and then given its secrets under the slug that came back. If
 * saving those fails, the installer remembers the connector, so the same instance must serve the
 * next try. Signing in starts last and in the background, so its failure does not undo the add.
 */
import type {
  AutomationCatalogEntry,
  FlowCatalogEntry,
  SkillCatalogEntry,
  ToolCatalogEntry,
} from '@velto/shared/catalog/types';
import { i18n } from '@velto/shared/i18n/instance';
import type { CreateSourceInput } from '@velto/shared/sources/types';
import { onOwnClock } from '../../lib/automations/own-clock.ts';
import { desktopApi } from '../../lib/desktop-api.ts';
import { toast } from '../ui/toaster.tsx';
import { isWebAddress, requiredSecrets, taglineOf, type AnyCatalogEntry } from './catalog-entries.ts';
import { failWith } from '../ui/show-failure.ts';

export type TypedValues = Record<string, string>;

/** An entry keeps its own as long as it keeps its name: by it, the catalog sees that the workspace has it. */
function slugFor(name: string, entry: SkillCatalogEntry | FlowCatalogEntry): string {
  // A new name makes a new slug: `My Notes 2` becomes `my-notes-2`. A name without any of a-z or
  // 0-9 matches nothing and falls back to the entry's slug.
  const words = name === entry.name ? undefined : name.toLowerCase().match(/[a-z0-9]+/g);
  return words?.join('-') ?? entry.slug;
}

/**
 * Looks for a logo only if the entry has no web address as its icon and there is a site to ask
 * about. A failed lookup counts as no logo, as a missing picture should not stop the add.
 */
async function resolveCatalogIcon({ icon, mcp, browser, provider }: ToolCatalogEntry): Promise<string | undefined> {
  const address = mcp && mcp.transport !== 'stdio' ? mcp.url : browser?.startUrl;
  if (isWebAddress(icon) || !address) return icon;
  const logo = await desktopApi()
    .getLogoUrl(address, provider)
    .catch(() => null);
  return logo || icon;
}

/** A key is mostly copied from a web page, together with a blank, which the service would refuse. */
const trimmed = (values: TypedValues): TypedValues =>
  Object.fromEntries(Object.entries(values).map(([key, value]) => [key, value.trim()]));

/**
 * Separates typed variables that may stand in the source's settings from those that are saved
 * apart as secrets. Only variables that the entry leaves blank are taken, and those the user left
 * empty are skipped; a bearer token has another kind and is in neither part.
 */
function splitEnv(entry: ToolCatalogEntry, values: TypedValues) {
  const plain: TypedValues = {};
  const secrets: TypedValues = {};
  for (const { key, kind, secret } of requiredSecrets(entry)) {
    if (kind === 'env' && values[key]) (secret ? secrets : plain)[key] = values[key];
  }
  return { plain, secrets };
}

function describeSource(entry: ToolCatalogEntry, name: string, plain: TypedValues): Partial<CreateSourceInput> {
  const { provider, mcp, browser } = entry;
  const tagline = taglineOf(entry);
  if (!mcp) return { name, provider, type: 'browser', tagline, browser };
  // `plain` is spread last so that typed values replace the blanks of the entry's `env`. Secret
  // variables stay blank here and are saved separately.
  return {
    name,
    provider,
    type: 'mcp',
    mcp: mcp.transport === 'stdio' ? { ...mcp, env: { ...mcp.env, ...plain } } : mcp,
  };
}

async function authorize(sourceSlug: string, name: string): Promise<void> {
  // A rejected call is given the shape of an unsuccessful answer, so both are reported in one
  // place and the caller need not wait or catch.
  const result = await desktopApi()
    .performOAuth({ sourceSlug })
    .catch((error: unknown) => ({ success: false, error }));
  if (!result.success) failWith(i18n.t('catalog.authIncomplete', { name }))(result);
}

/**
 * Adds entries to one workspace. It remembers a connector whose secrets were not saved, so a next try makes no second.
 */
export class CatalogInstaller {
  readonly #workspaceId: string;
  /**
   * Keyed by entry id, so it holds one connector per entry, the latest made. It lives in memory
   * and is gone with the instance.
   */
  readonly #unfinished = new Map<string, { slug: string; settings: string; dialogId?: string }>();

  constructor(workspaceId: string) {
    this.#workspaceId = workspaceId;
  }

  /**
   * The order of the checks leaves connectors for last, as they have none of the three marks. Only
   * they use the typed values and the dialog id.
   */
  install(entry: AnyCatalogEntry, name: string, values: TypedValues, dialogId?: string): Promise<unknown> {
    if ('skill' in entry) return this.#addSkill(entry, name);
    if ('flow' in entry) return this.#addFlow(entry, name);
    if ('matcher' in entry) return this.#addAutomation(entry, name);
    return this.#addConnector(entry, name, trimmed(values), dialogId);
  }

  #addSkill(entry: SkillCatalogEntry, name: string) {
    return desktopApi().createSkill(this.#workspaceId, slugFor(name, entry), { ...entry.skill, name }, entry.content);
  }

  async #addFlow(entry: FlowCatalogEntry, name: string): Promise<void> {
    const { stringify } = await import('yaml');
    // The typed name and its slug come after the spread, so they win over the entry's own.
    const yaml = stringify({ ...entry.flow, id: slugFor(name, entry), title: name });
    const { validation } = await desktopApi().saveFlow(this.#workspaceId, { yaml, isNew: true });
    // An invalid flow comes back as an answer, not as a rejection; throwing makes it fail like the
    // other kinds.
    if (!validation.valid) throw new Error(validation.errors[0]?.message);
  }

  async #addAutomation({ event, matcher, actions }: AutomationCatalogEntry, name: string) {
    // An entry without an event runs on the scheduler if it has a cron, and otherwise at the start
    // of a session.
    const eventName = event ?? (matcher.cron ? 'SchedulerTick' : 'SessionStart');
    return desktopApi().createAutomation(this.#workspaceId, eventName, {
      ...(await onOwnClock(matcher)),
      actions,
      name,
    });
  }

  async #addConnector(entry: ToolCatalogEntry, name: string, values: TypedValues, dialogId?: string): Promise<void> {
    // Only `plain` goes into the description, so `#createOnce` sees no change when the user merely
    // corrects a secret, and the connector is reused.
    const { plain, secrets } = splitEnv(entry, values);
    const slug = await this.#createOnce(entry, describeSource(entry, name, plain), dialogId);
    const authType = entry.mcp?.transport === 'stdio' ? undefined : entry.mcp?.authType;
    if (Object.keys(secrets).length > 0) await desktopApi().saveSourceEnvSecrets(this.#workspaceId, slug, secrets);
    if (authType === 'bearer' && values.token)
      await desktopApi().saveSourceCredentials(this.#workspaceId, slug, values.token);
    // Reached only after both saves went through; if one throws, the record stays for the next
    // try.
    this.#unfinished.delete(entry.id);
    // Not waited for: a sign-in may wait for the user for minutes.
    if (authType === 'oauth') void authorize(slug, name);
    if (entry.browser) this.#openSite(slug, name).catch(() => {});
  }

  /**
   * Gives the slug of a connector to store secrets under. A remembered one that still exists is
   * reused if its settings are the same; with other settings, such as a new name, it is deleted if
   * this is the same dialog and left alone if not, and a new one is made.
   */
  async #createOnce(entry: ToolCatalogEntry, source: Partial<CreateSourceInput>, dialogId?: string): Promise<string> {
    // Compared as text, which works because `describeSource` builds its keys in a fixed order.
    const settings = JSON.stringify(source);
    const made = this.#unfinished.get(entry.id);
    // The user may have deleted the remembered connector meanwhile, so its slug is looked for
    // before it is used.
    const sources = made ? await desktopApi().getSources(this.#workspaceId) : [];
    if (made && sources.some(({ config }) => config.slug === made.slug)) {
      if (made.settings === settings) return made.slug;
      // Only while its dialog has stayed open: afterwards the user may have finished it by hand.
      if (dialogId && made.dialogId === dialogId) await desktopApi().deleteSource(this.#workspaceId, made.slug);
    }
    const { slug } = await desktopApi().createSource(this.#workspaceId, {
      ...source,
      icon: await resolveCatalogIcon(entry),
    });
    // Noted before any secret is saved, since that is the step that may fail and need it.
    this.#unfinished.set(entry.id, { slug, settings, dialogId });
    return slug;
  }

  async #openSite(slug: string, name: string): Promise<void> {
    const { signedIn } = await desktopApi().browserConnectorSignIn(this.#workspaceId, slug);
    if (signedIn) toast.success(i18n.t('sources.browserSignedIn', { name }));
    else
      toast.info(i18n.t('sources.browserSignInPrompt', { name }), { description: i18n.t('sources.browserSignInHint') });
  }
}
