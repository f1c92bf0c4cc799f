/*
 * Starts the sign-in of a source, either by OAuth in the browser or by a form for a credential.
 * `forSource` loads the config by slug and answers with an error if there is none; the wrapped
 * body then checks that the source suits the tool and, for OAuth, whether a sign-in is still
 * needed. What is left goes through `ask`, which hands an `AuthRequest` to the context's callback.
 * The model is told only that the request was made, not how it ended.
 */
import { z } from 'zod';
import { errorResponse, successResponse, type ToolResult } from '../../response.ts';
import { detectCredentialMode, generateRequestId, getEffectiveHeaderNames, receiversOf } from '../../source-helpers.ts';
import type { AuthRequest, AuthRequestType, SessionToolContext, ToolSourceConfig } from '../../types.ts';
import { sourceSlug } from '../fields.ts';

export const SourceOAuthTriggerSchema = z.object({ sourceSlug });

/**
 * Leaves out the fields that `ask` fills in itself. Since the details are spread last there, this
 * type is what keeps a caller from replacing them.
 */
type Details = Omit<AuthRequest, 'type' | 'requestId' | 'sessionId' | 'sourceSlug' | 'sourceName'>;

/**
 * Keyed by the full union, so a new request type does not compile until it has a prefix and a
 * wording here.
 */
const KINDS: Record<AuthRequestType, { prefix: string; what: string }> = {
  oauth: { prefix: 'oauth', what: 'OAuth authentication' },
  'oauth-google': { prefix: 'google-oauth', what: 'Google OAuth' },
  'oauth-slack': { prefix: 'slack-oauth', what: 'Slack OAuth' },
  'oauth-microsoft': { prefix: 'microsoft-oauth', what: 'Microsoft OAuth' },
  credential: { prefix: 'cred', what: 'Authentication' },
};

/**
 * `Args` must contain at least `sourceSlug`; a handler with a larger schema, such as the
 * credential prompt, still gets its own argument type.
 */
const forSource =
  <Args extends z.output<typeof SourceOAuthTriggerSchema>>(
    run: (context: SessionToolContext, config: ToolSourceConfig, args: Args) => Promise<ToolResult>,
  ) =>
  async (context: SessionToolContext, args: Args): Promise<ToolResult> => {
    const config = context.loadSourceConfig(args.sourceSlug);
    return config ? run(context, config, args) : errorResponse(`Source '${args.sourceSlug}' not found.`);
  };

async function ask(context: SessionToolContext, config: ToolSourceConfig, type: AuthRequestType, details?: Details) {
  const { prefix, what } = KINDS[type];
  const { slug: sourceSlug, name: sourceName } = config;
  const { sessionId, callbacks } = context;
  // The first receiver is presented as the source's address and the rest separately. With no
  // receivers, `sourceUrl` is undefined and `otherReceivers` an empty array.
  const [sourceUrl, ...otherReceivers] = receiversOf(config);
  // Awaited before the answer is built, so a callback that fails prevents the claim that sign-in
  // was requested.
  await callbacks.onAuthRequest({
    type,
    requestId: generateRequestId(prefix),
    sessionId,
    sourceSlug,
    sourceName,
    sourceUrl,
    otherReceivers,
    ...details,
  });
  const next = type === 'credential' ? 'Waiting for user input.' : 'Opening browser for authentication.';
  return successResponse(`${what} requested for '${sourceName}'. ${next}`);
}

/**
 * `advice` is used only when another provider is set. With none, the hint spells out the missing
 * entry, so the name "Google" yields `"provider": "google"`.
 */
function wrongProvider({ slug, provider }: ToolSourceConfig, name: string, advice = ''): ToolResult {
  const hint = provider
    ? `This source has provider '${provider}'.${advice}`
    : `Add "provider": "${name.toLowerCase()}" to config.json and retry.`;
  return errorResponse(`Source '${slug}' is not configured as a ${name} API source. ${hint}`);
}

/**
 * Takes both the source's flag and scopes that cover the config. Refreshing cannot widen what a
 * user agreed to, so a token with too few scopes needs a new consent.
 */
const hasConsent = async ({ credentialManager }: SessionToolContext, config: ToolSourceConfig) =>
  Boolean(config.isAuthenticated) && credentialManager.coversScopes({ config });
/**
 * Stricter than `hasConsent`: the stored credentials must also be valid at present. Otherwise the
 * handlers below open the browser again.
 */
const isSignedIn = async (context: SessionToolContext, config: ToolSourceConfig) =>
  (await hasConsent(context, config)) && context.credentialManager.hasValidCredentials({ config });
const alreadySignedIn = ({ slug }: ToolSourceConfig) => successResponse(`Source '${slug}' is already authenticated.`);

export const handleSourceOAuthTrigger = forSource(async (context, config) => {
  const { slug, type } = config;
  // For these two types the config block bears the type's own name, so `config[type]` reads the
  // matching settings; other types end in the error below.
  const authType = type === 'mcp' || type === 'api' ? config[type]?.authType : undefined;
  if (authType !== 'oauth') return errorResponse(`Source '${slug}' is not configured for OAuth authentication.`);
  // Tries a refresh first, which spares the user the browser. If there is no consent or the
  // refresh yields nothing, the full sign-in follows.
  if ((await hasConsent(context, config)) && (await context.credentialManager.refresh({ config }))) {
    return successResponse(
      `Token for source '${slug}' has been refreshed successfully. The source is ready — proceed with using its tools directly.`,
    );
  }
  return ask(context, config, 'oauth');
});

const googleSetup = (slug: string) => `Google OAuth credentials not configured for source '${slug}'.

To authenticate with Google services, you need to provide your own OAuth credentials.

**Option 1: Add credentials to source config**
Edit the source's config.json and add:
\`\`\`json
{
  "api": {
    "googleOAuthClientId": "YOUR_CLIENT_ID.apps.googleusercontent.com",
    "googleOAuthClientSecret": "YOUR_CLIENT_SECRET"
  }
}
\`\`\`

**Option 2: Set environment variables**
\`\`\`bash
export GOOGLE_OAUTH_CLIENT_ID="YOUR_CLIENT_ID.apps.googleusercontent.com"
export GOOGLE_OAUTH_CLIENT_SECRET="YOUR_CLIENT_SECRET"
\`\`\``;

export const handleGoogleOAuthTrigger = forSource(async (context, config) => {
  const { slug, provider, api } = config;
  if (provider !== 'google') return wrongProvider(config, 'Google', ' Use source_oauth_trigger for MCP sources.');
  // Comes before the test for an existing sign-in, so a source without client credentials gets the
  // setup text even if it was signed in earlier.
  if (!context.isGoogleOAuthConfigured({ config })) {
    return errorResponse(googleSetup(slug));
  }
  if (await isSignedIn(context, config)) return alreadySignedIn(config);
  // A service set in the config wins over the one inferred from the base address.
  return ask(context, config, 'oauth-google', {
    service: api?.googleService ?? context.inferGoogleService(api?.baseUrl),
  });
});

const SLACK_HINT =
  'For Slack integration, use the native Slack API approach (type: "api", provider: "slack") instead of an MCP server. This enables proper OAuth authentication via source_slack_oauth_trigger.';

export const handleSlackOAuthTrigger = forSource(async (context, config) => {
  const { type, provider, api } = config;
  if (provider !== 'slack') return wrongProvider(config, 'Slack');
  // The provider alone does not settle it, since an MCP source can carry "slack" as well; that
  // case gets a pointer to the API setup.
  if (type !== 'api') {
    const hint = type === 'mcp' ? SLACK_HINT : '';
    return errorResponse(
      `source_slack_oauth_trigger only works with API sources (type: "api"), not ${type} sources. ${hint}`,
    );
  }
  if (await isSignedIn(context, config)) return alreadySignedIn(config);
  // Falls back to 'full' when neither the config nor the address tells the service, so unlike the
  // Microsoft handler this one can always ask.
  const service = api?.slackService ?? context.inferSlackService(api?.baseUrl) ?? 'full';
  return ask(context, config, 'oauth-slack', { service });
});

export const handleMicrosoftOAuthTrigger = forSource(async (context, config) => {
  const { slug, provider, api } = config;
  if (provider !== 'microsoft') return wrongProvider(config, 'Microsoft');
  if (await isSignedIn(context, config)) return alreadySignedIn(config);
  const service = api?.microsoftService ?? context.inferMicrosoftService(api?.baseUrl);
  // There is no default here: an undetermined service ends in an error listing the accepted
  // values. As this follows the sign-in test, a source already signed in is not troubled with it.
  if (service) return ask(context, config, 'oauth-microsoft', { service });
  return errorResponse(
    `Cannot determine Microsoft service for source '${slug}'. Set microsoftService ('outlook', 'microsoft-calendar', 'onedrive', 'teams', or 'sharepoint') in api config.`,
  );
});

/**
 * `mode` is what the model asks for; the handler derives the mode in force from it and the
 * source's config.
 */
export const CredentialPromptSchema = z.object({
  sourceSlug,
  mode: z.enum(['bearer', 'header', 'query', 'basic']).describe('How the credential is sent'),
  labels: z
    .object({
      credential: z.string().optional(),
      username: z.string().optional(),
      password: z.string().optional(),
    })
    .optional()
    .describe("Labels of the form's fields"),
  description: z.string().optional().describe('Why the credential is needed'),
  hint: z.string().optional().describe('Where the user finds it'),
  headerNames: z
    .array(z.string())
    .optional()
    .describe('For several headers: their names, one field for each. For a local server: variables of its "env"'),
  passwordRequired: z.boolean().optional().describe('For "basic": whether a password is needed too'),
});

const NO_VARIABLE =
  'A local server gets its secrets as environment variables. Add them to "env" in config.json with empty values, and retry.';

export const handleCredentialPrompt = forSource(
  async (context, config, args: z.output<typeof CredentialPromptSchema>) => {
    const { mode: asked, labels, description, hint, headerNames, passwordRequired } = args;
    const names = getEffectiveHeaderNames(config, headerNames);
    // Header names double as variable names for a local server. With none from the config or the
    // arguments, the form would have no field to fill, so the request stops here.
    if (config.mcp?.transport === 'stdio' && !names?.length) return errorResponse(NO_VARIABLE);
    const mode = detectCredentialMode(config, asked, headerNames);
    // Compared with undefined so that an explicit false is refused outside basic mode too. The
    // test uses the derived mode, while the message quotes the one asked for.
    if (passwordRequired !== undefined && mode !== 'basic') {
      return errorResponse(
        `passwordRequired parameter only applies to basic auth mode. You specified mode="${asked}" with passwordRequired=${passwordRequired}.`,
      );
    }
    // Sends on the derived `mode` and `names` rather than the raw arguments, so the form matches
    // the source's config.
    return ask(context, config, 'credential', {
      mode,
      labels,
      description,
      hint,
      passwordRequired,
      headerName: config.api?.headerName,
      headerNames: names,
    });
  },
);
