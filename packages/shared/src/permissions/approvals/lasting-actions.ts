import { commandBaseName } from '../commands/index.ts';

/** As in "kubectl -n a delete". Some have a value. */
const OPTIONS = String.raw`(?:-\S+ (?:[^-\s]\S* )?)*`;

/**
 * A program is mostly allowed for good because of a look or a test: "kubectl get pods", "npx tsc". These publish what was
 * made, delete what others use or nobody can bring back, show the user's tokens, or are told what to start.
 */
const ACTIONS: readonly (readonly [programs: string, ...actions: string[]])[] = [
  [
    'gh',
    String.raw`auth (?!status$)\S*`,
    `repo ${OPTIONS}(?:create|edit|archive|rename|[^-].* --)`,
    String.raw`(?:alias|config|ext\w*|\w+-key) (?!list|get)\S*`,
    String.raw`\S+ ${OPTIONS}delete\S*|pr ${OPTIONS}merge|gist create|workflow run`,
    String.raw`api (?:.* )?-(?:\w*X|-method)[= ]?(?:DELETE|PUT)`,
  ],
  ['npm|pnpm|yarn|bun|cargo|uv|poetry', '(?:npm )?(?:un)?publish|yank'],
  ['npm|pnpm|yarn|bun|make', String.raw`(?:run )?(?:\S+:)?deploy(?::\S+)?`],
  ['gem|nuget|twine', 'push|upload'],
  ['mvnw?|gradlew?', String.raw`(?:.* )?(?:deploy|release:\S+|(?:\S*:)?publish(?:\w*To(?!MavenLocal)\w*)?)`],
  [
    '(?:docker|podman)(?:-compose| compose)?',
    '(?:image )?push|(?:buildx )?build (?:.* )?--push|(?:system|volume) prune|down (?:.* )?(?:-v|--volumes)',
  ],
  ['kubectl|helm', 'delete|drain|uninstall'],
  ['terraform|tofu|pulumi|cdk', 'apply|up|deploy|destroy'],
  ['aws|gcloud|az', String.raw`(?:\S+ )+(?:delete|terminate|rb)(?:-\S+)?`],
  ['vercel|netlify|firebase|wrangler|fly|flyctl', String.raw`(?:.* )?(?:deploy|--prod|\S*delete|destroy)`],
  ['prisma|supabase', '(?:migrate|db) reset|db push .*--(?:force-reset|accept-data-loss)'],
  ['rails|rake|artisan', 'db:(?:drop|reset|wipe)|migrate:(?:fresh|refresh|reset)'],
  [String.raw`ef|manage\.py`, 'database drop|flush|reset_db'],
];
const LASTING = new RegExp(
  `^(?:${ACTIONS.map(([programs, ...actions]) => `(?:${programs}) ${OPTIONS}(?:${actions.join('|')})`).join('|')})(?: |$)`,
  'i',
);

export const isLastingAction = ([name = '', ...args]: readonly string[]): boolean =>
  LASTING.test([commandBaseName(name), ...args].join(' '));
